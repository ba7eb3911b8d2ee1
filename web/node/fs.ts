import { fs } from 'memfs';

/** The files of the demo, in memory. */
export default fs;
export const {
  accessSync,
  appendFileSync,
  chmodSync,
  chownSync,
  closeSync,
  constants,
  copyFileSync,
  createReadStream,
  createWriteStream,
  existsSync,
  fstatSync,
  fsyncSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  realpathSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
  unlinkSync,
  utimesSync,
  watch,
  writeFileSync,
  writeSync,
} = fs;

/** Memory has room for whatever a visitor of the demo writes. */
export const statfsSync = () => ({ bavail: 2 ** 24, bsize: 4096, blocks: 2 ** 24 });
