// The version of the channels between pages and the main process.

export const IPC_PROTOCOL_VERSION = '1.1.0';
