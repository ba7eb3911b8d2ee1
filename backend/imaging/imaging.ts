/* What the application's start may use of the imaging feature. */

export { answerTransferFile } from './programs/patient-request.ts';
