import streams from 'readable-stream';

export default streams;
export const { Duplex, finished, PassThrough, pipeline, Readable, Stream, Transform, Writable } = streams;

/** Collects all that comes before it changes it: the demo's files are small. */
export function changedAtEnd(change: (all: Buffer<ArrayBuffer>) => Uint8Array | Promise<Uint8Array>) {
  const chunks: Uint8Array[] = [];
  return new streams.Transform({
    transform(chunk, _, done) {
      chunks.push(chunk);
      done();
    },
    flush(done) {
      Promise.resolve(Buffer.concat(chunks))
        .then(change)
        .then((bytes) => done(null, Buffer.from(bytes)), done);
    },
  });
}
