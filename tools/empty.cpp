// An empty source, for targets that need one.
