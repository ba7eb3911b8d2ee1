/** Packages that stand in for modules of Node.js, with the same functions. */
declare module 'path-browserify' {
  import { posix } from 'node:path';

  export default posix;
}

declare module 'readable-stream' {
  import stream from 'node:stream';

  export = stream;
}
