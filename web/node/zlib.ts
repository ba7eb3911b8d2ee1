/*
 * Node's zlib functions made from fflate, in which deflateSync and inflateSync handle raw data.
 * Node's deflateSync adds a zlib header and checksum, hence zlibSync there.
 */
import { deflateSync as deflateRaw, gunzipSync, gzipSync, inflateSync, zlibSync } from 'fflate';
import { changedAtEnd } from './stream.ts';

type Callback = (error: unknown, bytes?: Buffer) => void;

export const gunzip = (bytes: Uint8Array, done: Callback) => done(null, Buffer.from(gunzipSync(bytes)));
export const deflateSync = (bytes: Uint8Array) => Buffer.from(zlibSync(bytes));
export const deflateRawSync = (bytes: Uint8Array) => Buffer.from(deflateRaw(bytes));
export const inflateRawSync = (bytes: Uint8Array) => Buffer.from(inflateSync(bytes));
/**
 * The streams hold their whole input and emit the result at the end.
 */
export const createGzip = () => changedAtEnd((bytes) => gzipSync(bytes));
export const createGunzip = () => changedAtEnd((bytes) => gunzipSync(bytes));
export const constants = {};
