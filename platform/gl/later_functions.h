#pragma once

// Looks up the queries that a newly loaded driver exports besides its dispatch table.
void findLaterQueries(void* driver);
