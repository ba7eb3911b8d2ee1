import { decidePermission, type Permission } from '#shared/permissions.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { getIsClient, heldDoctors } from '../core/data/installation.ts';
import type { Call } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { whoAmI } from '../sessions/operations.ts';

const always: Permission[] = ['settings.access', 'patients.profile'];
const toReplace: Permission[] = [...always, 'patient.delete', 'invoice.delete'];

/** An import concerns the whole computer, but what it writes into a doctor's database needs the rights there. */
export async function requireImportRights(
  call: Call,
  doctors: readonly DoctorCode[],
  mode: 'add' | 'replace' = 'add',
): Promise<void> {
  requireDatabases();
  for (const doctor of doctors.filter((each) => heldDoctors().includes(each))) {
    const missing = await findMissingRight(call, doctor, mode);
    if (missing) refuse('permission_denied', { requiredPermission: missing });
  }
}

/** The doctors at whom the caller could run an import. */
export async function doctorsWithImportRights(call: Call): Promise<DoctorCode[]> {
  const found: DoctorCode[] = [];
  for (const doctor of heldDoctors()) {
    // He may have no account there at all.
    const missing = await findMissingRight(call, doctor, 'add').catch(() => true);
    if (!missing) found.push(doctor);
  }
  return found;
}

/** An export's own tables are medical data too. Before there is any doctor, nobody can be asked for a right. */
export async function requireRightsSomewhere(call: Call): Promise<void> {
  if (heldDoctors().length && !(await doctorsWithImportRights(call)).length)
    refuse('permission_denied', { requiredPermission: 'patients.profile' });
}

async function findMissingRight(call: Call, doctor: DoctorCode, mode: 'add' | 'replace') {
  const user = await call.ask(whoAmI, {}, doctor);
  return (mode === 'replace' ? toReplace : always).find((right) => !decidePermission(right, user));
}

/** A workstation has no databases: its practice server reads the exports. */
export function requireDatabases(): void {
  if (getIsClient()) refuse('import_on_server');
}
