/* The public API of backups. */
export {
  type CheckedCopy,
  listCheckedCopies,
  makeCheckedCopy,
  removeCheckedCopy,
  requireRoomForCopy,
  stageCheckedCopy,
} from './checked-copy.ts';
export { isRestoringFiles } from './restore/files-restores.ts';
