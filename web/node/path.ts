/*
 * path-browserify follows POSIX rules, so win32 too separates folders with a slash here.
 */
import path from 'path-browserify';

export default path;
export const {
  basename,
  delimiter,
  dirname,
  extname,
  isAbsolute,
  join,
  normalize,
  parse,
  relative,
  resolve,
  sep,
} = path;
export const posix = path;
export const win32 = path;
