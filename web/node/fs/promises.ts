/*
 * Hands out memfs's promise functions by name. statfs is the synchronous one, whose plain result
 * can be awaited too.
 */
import { fs } from 'memfs';

export default fs.promises;
export const {
  access,
  appendFile,
  chmod,
  copyFile,
  mkdir,
  mkdtemp,
  open,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  utimes,
  writeFile,
} = fs.promises;
export const { constants } = fs;
export { statfsSync as statfs } from '../fs.ts';
