import { flag, listOf, rowId } from '../../core/calls/fields.ts';
import { operation } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { ONLINE_SECONDS } from '../../online/online.ts';
import {
  dossierLinkFamilyRelations,
  getPatientBackendPatientId,
  updateAppointmentPatient,
} from '../../patients/patients.ts';
import { agendaCall } from '../agenda-call.ts';
import { takeOverCard } from '../cards.ts';
import * as inputs from '../inputs.ts';
import { isDoctorOnline } from '../mode.ts';
import { listOnlineAppointments } from '../online/appointments.ts';
import { differencesOf } from './differences.ts';
import {
  type FamilyMemberStatus,
  getPatientFamiliesWithLocalStatus,
  syncFamilyRelationsForLinkedPatient,
} from './families.ts';
import { importFamilyMember } from './family-import.ts';
import { familyMember } from './family-member.ts';
import { inAppAccountTurn, linkAppAccountToDossier, unlinkAppAccount } from './link.ts';

/** An offline agenda knows nobody by an account of the patient app. */
const offline = () => refuse('agenda_patient_missing');

/** The patients' accounts in the patient app, their cards and their families. `id` and `patientIds` are accounts. */
export const accountOperations = {
  'link-app-patient': agendaCall('POST calendar/patients/:id/link', {
    input: inputs.link,
    offline,
    async online({ id, externalPatientId, options: { copyFromMatricule, ...options } = {} }, call) {
      const cardId = externalPatientId ?? takeOverCard(call, copyFromMatricule ?? '').cardId;
      await inAppAccountTurn(call, () => linkAppAccountToDossier(call, id, cardId, options));
      await syncFamilyRelationsForLinkedPatient(call, cardId, id);
      return { success: true, externalPatientId: cardId };
    },
  }),
  'unlink-app-patient': agendaCall('DELETE calendar/patients/:id/link', {
    input: { id: rowId },
    offline,
    online: ({ id }, call) => unlinkAppAccount(call, id),
  }),
  /** For other programs: links the account to a card, or with null to none. */
  'set-card-of-app-patient': agendaCall('PUT calendar/doctor-patients/:id/external', {
    input: { id: rowId, external_patient_id: rowId.nullable() },
    offline,
    online: ({ id, external_patient_id: cardId }, call) =>
      cardId
        ? inAppAccountTurn(call, () => linkAppAccountToDossier(call, id, cardId))
        : unlinkAppAccount(call, id),
  }),
  /** The account that a card holds, and the relations that it would lose with it. */
  'dossier-app-account': operation('GET calendar/dossier-app-account/:patientId', {
    needs: 'user',
    reads: 'patients',
    input: { patientId: rowId },
    run({ patientId }, { db }) {
      const backendPatientId = getPatientBackendPatientId(db, patientId);
      const familyRelations = backendPatientId
        ? dossierLinkFamilyRelations(db, patientId, backendPatientId)
        : [];
      return { backendPatientId, familyRelations };
    },
  }),

  /** By account: the family's members, and what this doctor has of each. */
  'patient-families': operation('POST calendar/patients/families', {
    needs: 'user',
    seconds: ONLINE_SECONDS,
    reads: ['patients', 'agendaPatients', 'agendaMode'],
    input: { patientIds: listOf(rowId, 1000) },
    run: async ({ patientIds }, call): Promise<Record<string, FamilyMemberStatus[]>> =>
      isDoctorOnline(call) ? getPatientFamiliesWithLocalStatus(call, patientIds) : {},
  }),
  'import-family-member': agendaCall('POST calendar/patients/import-family-member', {
    input: {
      anchorLocalPatientId: rowId,
      anchorBackendPatientId: rowId.nullish(),
      member: familyMember,
      existingLocalPatientId: rowId.nullish(),
      confirmRelink: flag.optional(),
      replacedBackendPatientId: rowId.nullish(),
      memberAccountDossierIds: listOf(rowId, 1000).optional(),
      withParents: flag.optional(),
    },
    offline,
    online: (request, call) => importFamilyMember(call, request),
  }),

  /** By appointment: where the patient's app and his card differ, and whether the card lacks his account. */
  'agenda-app-differences': agendaCall('GET calendar/appointments/person/:person/app-differences', {
    reads: ['appointments', 'patients'],
    input: inputs.range,
    offline: () => [],
    online: async (range, call) => differencesOf(call, await listOnlineAppointments(call, range)),
  }),
  /** Writes what the app knows into a card. It asks first if a namesake has the number. */
  'update-patient-from-app': operation('PUT calendar/patients/:patientId/update-from-mobile', {
    needs: 'user',
    input: {
      patientId: rowId,
      ...inputs.newTempPatient,
      confirmSameNumberOwner: flag.optional(),
    },
    run: ({ patientId, confirmSameNumberOwner, ...card }, call) =>
      updateAppointmentPatient(call, patientId, card, {
        confirmSameNumberOwner,
        userId: call.user?.userId,
      }),
  }),
};
