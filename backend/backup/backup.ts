/* The public API of backups. */
export {
  listCheckedCopies,
  makeCheckedCopy,
  removeCheckedCopy,
  stageCheckedCopy,
} from './checked-copy.ts';
export { isRestoringFiles } from './restore/files-restores.ts';
