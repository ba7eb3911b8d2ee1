import { encodeJson, serveTasks } from '../core/processes/worker.ts';
import { readingConnection } from '../db/reading.ts';
import { listPatientsForInvite } from './cards.ts';

/** Runs in a worker, because it reads every card with its visits. */
export const patientTasks = serveTasks({
  list: (file: string) => encodeJson(listPatientsForInvite(readingConnection(file))),
  /** In the form in which other programs ask for a practice's patients. */
  listWith: (file: string, practiceName: string) =>
    encodeJson({ patients: listPatientsForInvite(readingConnection(file)), practiceName }),
});
