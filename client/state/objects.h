// Named objects: buffers and queries.
#pragma once

struct ObjectState {};
