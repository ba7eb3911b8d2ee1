/* The public API of imaging. */

export type { DbswinItem } from './dental/dbswin.child.ts';
export { dbswinReader } from './dental/dbswin-folder.ts';
export { type FiledImage, imageDocument } from './inbox/file-group.ts';
export { dbswinPlace, dbswinSister, listDbswinPlaces, listKnownKeys } from './inbox/keys.ts';
export { logImaging } from './inbox/log.ts';
export { matchImagePatient } from './inbox/match-patient.ts';
export { answerTransferFile } from './programs/patient-request.ts';
export { getReceiverSettings } from './receiver/settings.ts';
