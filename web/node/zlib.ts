import { gunzipSync, zlibSync } from 'fflate';
import { unavailable } from './unavailable.ts';

type Callback = (error: unknown, bytes?: Buffer) => void;

export const gunzip = (bytes: Uint8Array, done: Callback) => done(null, Buffer.from(gunzipSync(bytes)));
export const deflateSync = (bytes: Uint8Array) => Buffer.from(zlibSync(bytes));
export const createGzip = unavailable('createGzip');
export const brotliCompress = unavailable('brotliCompress');
export const brotliDecompress = unavailable('brotliDecompress');
export const crc32 = unavailable('crc32');
export const constants = {};
