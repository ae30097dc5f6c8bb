// What an installed solution or a studio package may ask of this application.

/** A solution that declares a higher level is refused. */
export const SOLUTION_HOST_API = 2;
export const SOLUTION_SCHEMA_VERSION = 1;

export const STUDIO_PACKAGE_SCHEMA_VERSION = 2;
export const STUDIO_BRIDGE_VERSION = 1;
export const STUDIO_PACKAGE_MAX_BYTES = 10 * 1024 * 1024;
