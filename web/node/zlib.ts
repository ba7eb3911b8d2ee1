import { gunzipSync, inflateSync, zlibSync } from 'fflate';

type Callback = (error: unknown, bytes?: Buffer) => void;

export const gunzip = (bytes: Uint8Array, done: Callback) => done(null, Buffer.from(gunzipSync(bytes)));
export const deflateSync = (bytes: Uint8Array) => Buffer.from(zlibSync(bytes));
export const inflateRawSync = (bytes: Uint8Array) => Buffer.from(inflateSync(bytes));
export const constants = {};
