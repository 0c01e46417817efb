#pragma once

// Finds what the driver, just loaded, answers beside its dispatch table.
void findLaterQueries(void* driver);
