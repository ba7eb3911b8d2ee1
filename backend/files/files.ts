/* What other features may use of the file store. */

export { saveAs, writeCopy } from './copies.ts';
export { copyDocuments } from './copy-documents.ts';
export { pdfFromTextPages } from './demo/text-pdf.ts';
export {
  filesBaseFolder,
  filesRootOfDoctor,
  freeBytesIn,
  hasDocuments,
  listDocumentsDisks,
  requireDocumentsDisk,
  setFilesBaseFolder,
} from './documents-folder.ts';
export {
  announceFiles,
  type FileRow,
  findSameDocument,
  getFileData,
  moveFile,
  readDocument,
  removeFiles,
  updateFileData,
} from './file-rows.ts';
export { listFileLabels } from './labels.ts';
export { isMobileDocumentCategoryShared } from './mobile-categories.ts';
export { countNewNotifications, createFileNotification, markNoticesOfFiles } from './notices.ts';
export { previewSources } from './preview-sources.ts';
export {
  insertPrepared,
  type NewDocument,
  type PreparedDocument,
  prepareDocument,
  type StoredPart,
  storeDocument,
} from './store-document.ts';
export {
  adoptBytes,
  deleteStoredFiles,
  findStoredFile,
  missingFileSources,
  resolveStoredFile,
  type StoredFileRef,
  settleUploads,
  storedFilePath,
} from './stored-bytes.ts';
export { changeTaskSettings, findTaskSettings, readTaskSettings, takeInFileTypes } from './task-settings.ts';
