/* What other features may use of the lab requests. */

export { getAnalysesList } from './lab-requests.ts';
