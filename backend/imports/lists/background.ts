import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { work } from '../../core/processes/work.ts';
import { refuse } from '../../core/refusal.ts';
import { runningImport } from '../run/run.ts';
import { undoImport } from '../run/undo.ts';
import type { ListResult, ListToWrite } from './write-list.ts';

/** Writes a list in the background of all windows; the caller waits for the outcome. */
export async function importList(doctor: DoctorCode, list: ListToWrite): Promise<ListResult> {
  const { writeList } = await import('./write-list.ts');
  requireFree();
  return work('person-list', doctor, (tools) => writeList(doctor, list, tools));
}

export async function undoList(doctor: DoctorCode, id: string): Promise<void> {
  requireFree();
  await work('person-list', doctor, (tools) => undoImport(id, tools));
}

/** A second call would get the outcome of the first. */
function requireFree(): void {
  if (runningImport()) refuse('import_running');
}
