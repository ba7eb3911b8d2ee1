/* What other features may use of the file store. */

export { saveAs, writeCopy } from './copies.ts';
export { copyDocuments } from './copy-documents.ts';
export { pdfFromTextPages } from './demo/text-pdf.ts';
export {
  announceFiles,
  type FileRow,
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
export { type StoredPart, storeDocument } from './store-document.ts';
export {
  deleteStoredFiles,
  filesRootOfDoctor,
  missingFileSources,
  resolveStoredFile,
  storedFilePath,
} from './stored-bytes.ts';
export { changeTaskSettings, findTaskSettings, readTaskSettings } from './task-settings.ts';
