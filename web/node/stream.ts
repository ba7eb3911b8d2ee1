import streams from 'readable-stream';

export default streams;
export const { Duplex, finished, PassThrough, pipeline, Readable, Stream, Transform, Writable } = streams;
