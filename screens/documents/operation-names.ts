import type { DocumentKind } from '#shared/documents/kinds/kinds.ts';
import { recordKinds } from '#shared/records/kinds.ts';

/** A kind's operations. They have one shape for all kinds, so the screens type them as those of the plainest. */
export function operationNames(kind: DocumentKind) {
  const stem = recordKinds[kind].stem as typeof recordKinds.certArmee.stem;
  return {
    get: `get-${stem}`,
    list: `get-${stem}-by-patient-id`,
    add: `add-${stem}-by-patient-id`,
    update: `update-${stem}`,
    remove: `delete-${stem}`,
  } as const;
}
