import { monthsOn } from '#shared/patients/card.ts';
import { compareCards, personOf } from '#shared/patients/same-person.ts';
import type { DoctorData } from '../../core/database.ts';
import { Refusal, refuse } from '../../core/refusal.ts';
import {
  addPatient,
  addPatientRelation,
  cardOfMatricule,
  type DossierLinkRelation,
  discardNewPatient,
  dossierLinkFamilyRelations,
  findMatriculeOwnerInOtherDbs,
  type PatientCard,
  type PatientRow,
  relationExistsBetween,
  releaseBackendPatientId,
  restoreRemovedCard,
  setPatientBackendId,
} from '../../patients/patients.ts';
import { takeOverCard } from '../cards.ts';
import { requireCard } from '../offline/temp-patients.ts';
import { cardWithOwnNumber } from './differences.ts';
import {
  getPatientFamiliesWithLocalStatus,
  readFamilies,
  syncFamilyRelationsForLinkedPatient,
} from './families.ts';
import {
  birthDateOf,
  cardOfMember,
  type FamilyMember,
  familyMemberToCardInput,
  findLocalFamilyMember,
  matriculeOf,
  nameOf,
} from './family-member.ts';
import { inAppAccountTurn, linkAppAccountToDossier } from './link.ts';

export interface FamilyImportRequest {
  /** The card of the family's patient, and the account that the page believes it has. */
  anchorLocalPatientId: number;
  anchorBackendPatientId?: number | null;
  member: FamilyMember;
  /** The card that the user chose for the member. */
  existingLocalPatientId?: number | null;
  /** The user agreed to what the confirmation showed: the card's other account, and the account's other cards. */
  confirmRelink?: boolean;
  replacedBackendPatientId?: number | null;
  memberAccountDossierIds?: readonly number[];
  /** Imports the parents of a minor too. */
  withParents?: boolean;
}

interface Imported {
  memberLocalPatientId: number;
  created: boolean;
  relationCreated: boolean;
  backendLinked: boolean;
  /** Other cards hold the member's account, so it wasn't linked. */
  backendIdConflict: boolean;
  importedParents: number;
}

/** Nothing was changed yet: the user has to agree to what the card and the account lose. */
interface RelinkConfirmation extends Imported {
  requiresRelinkConfirmation: true;
  /** The situation has changed since the user agreed. */
  confirmationOutdated?: true;
  currentOwner: string | null;
  currentOwnerMatricule: string | null;
  currentOwnerBackendId: number | null;
  dossierFamilyRelations: DossierLinkRelation[];
  memberAccountDossiers: ({
    id: number;
    familyRelations: DossierLinkRelation[];
  } & Pick<PatientCard, 'surname' | 'maidenName' | 'name' | 'matricule'>)[];
}

const OF_AGE_MONTHS = 18 * 12;
const parentTypes = ['parent', 'guardian'];

/**
 * Brings a member of a patient's family in the app to this doctor: finds or creates his card, links his account to it
 * and records the relation. A card that holds another account is left alone until the user has agreed.
 */
export async function importFamilyMember(
  here: DoctorData,
  request: FamilyImportRequest,
): Promise<Imported | RelinkConfirmation> {
  const { member, withParents } = request;
  const answer = await inAppAccountTurn(here, () => importInTurn(here, request));
  if ('requiresRelinkConfirmation' in answer || !answer.backendLinked) return answer;
  await syncFamilyRelationsForLinkedPatient(here, answer.memberLocalPatientId, member.patientId);
  const born = birthDateOf(member);
  const importedParents =
    withParents && born && monthsOn(born) < OF_AGE_MONTHS
      ? await importParents(here, answer.memberLocalPatientId, member)
      : 0;
  return { ...answer, importedParents };
}

async function importParents(here: DoctorData, cardId: number, { patientId }: FamilyMember): Promise<number> {
  const family = (await getPatientFamiliesWithLocalStatus(here, [patientId]))[patientId] ?? [];
  let imported = 0;
  for (const parent of family.filter(({ relationshipType }) => parentTypes.includes(relationshipType))) {
    try {
      const answer = await importFamilyMember(here, {
        anchorLocalPatientId: cardId,
        anchorBackendPatientId: patientId,
        member: parent,
        existingLocalPatientId: parent.localPatientId,
      });
      if (!('requiresRelinkConfirmation' in answer)) imported += 1;
    } catch (error) {
      console.error('Failed to import parent of family member:', (error as Error).message);
    }
  }
  return imported;
}

async function importInTurn(
  here: DoctorData,
  request: FamilyImportRequest,
): Promise<Imported | RelinkConfirmation> {
  const { db } = here;
  const { member, confirmRelink = false } = request;
  const anchor = requireCard(db, request.anchorLocalPatientId);
  const anchorAccount = await resolveAnchorBackendId(here, request);
  if (anchor.backend_patient_id !== anchorAccount) {
    setPatientBackendId(here, anchor.id, anchorAccount);
    releaseBackendPatientId(here, anchorAccount, anchor.id);
  }

  const { cardId, created } = findOrCreateLocalMember(here, member, request.existingLocalPatientId);
  try {
    if (cardId === anchor.id) refuse('family_member_is_patient', { name: fullName(anchor) });
    const others = db.all<{ id: number }>`SELECT id FROM patients
      WHERE backend_patient_id = ${member.patientId} AND id <> ${cardId} AND deleted_at IS NULL ORDER BY id`;
    const card = requireCard(db, cardId);
    const held = card.backend_patient_id === member.patientId ? null : card.backend_patient_id;

    const ask = (outdated = false) => confirmationOf(here, card, { held, others, member, outdated });
    if (confirmRelink) {
      const { replacedBackendPatientId: replaced, memberAccountDossierIds: shown = [] } = request;
      if (replaced === undefined) refuse('family_relink_needs_update');
      if ((held && held !== replaced) || others.some(({ id }) => !shown.includes(id))) return ask(true);
    } else if (held) return ask();

    const backendIdConflict = others.length > 0 && !confirmRelink;
    const wasRelated = relationExistsBetween(db, anchor.id, cardId);
    if (!backendIdConflict)
      await linkAppAccountToDossier(here, member.patientId, cardId, { replacedBackendPatientId: held });
    addPatientRelation(here, anchor.id, cardId, member.relationshipType, {
      patientBackendPatientId: anchorAccount,
      relatedBackendPatientId: member.patientId,
    });
    return {
      memberLocalPatientId: cardId,
      created,
      relationCreated: !wasRelated && relationExistsBetween(db, anchor.id, cardId),
      backendLinked: !backendIdConflict,
      backendIdConflict,
      importedParents: 0,
    };
  } catch (error) {
    // The service may have linked the card before the line was cut. Then the next attempt goes on with it.
    const mayBeLinked = error instanceof Refusal && error.code === 'service_outcome_unknown';
    if (created && !mayBeLinked) discardNewPatient(here, cardId);
    throw error;
  }
}

/**
 * The account of the family's patient, as the service has it now. A page that was loaded before the account moved to
 * another card is refused, or the member would become a stranger's relative.
 */
async function resolveAnchorBackendId(
  here: DoctorData,
  { anchorLocalPatientId, anchorBackendPatientId: believed, member }: FamilyImportRequest,
): Promise<number> {
  const family = (await readFamilies(here, [member.patientId])).get(member.patientId)!;
  const linked = family
    .filter(({ doctorExternalPatientId }) => doctorExternalPatientId === anchorLocalPatientId)
    .map(({ patientId }) => patientId);
  if (believed) return linked.includes(believed) ? believed : refuse('family_anchor_relinked');
  return linked.length === 1 ? linked[0]! : refuse('family_anchor_relinked');
}

/** `created` is only true for a card that didn't exist here before, and that may be discarded. */
function findOrCreateLocalMember(
  here: DoctorData,
  member: FamilyMember,
  chosen: number | null | undefined,
): { cardId: number; created: boolean } {
  const { db, doctor } = here;
  const known = chosen ?? findLocalFamilyMember(db, member);
  if (known) return { cardId: requireCard(db, known).id, created: false };

  const person = { ...nameOf(member), matricule: matriculeOf(member), birthDate: birthDateOf(member) };
  const ofNumber = cardOfMember(db, member);
  if (ofNumber) {
    // In the app, parents sometimes enter their own number for a child.
    if (compareCards(person, personOf(ofNumber)) !== 'same')
      refuse('family_number_of_other', { name: fullName(ofNumber) });
    return { cardId: requireCard(db, ofNumber.id).id, created: false };
  }
  const input = familyMemberToCardInput(here, member);
  // Somebody without a matricule may have here the number that a colleague gave him.
  const ofMadeNumber = cardOfMatricule(db, input.matricule!);
  if (ofMadeNumber) return { cardId: requireCard(db, ofMadeNumber.id).id, created: false };
  const atColleague = findMatriculeOwnerInOtherDbs(doctor, input.matricule!);
  if (atColleague) {
    if (compareCards(person, atColleague) !== 'same')
      refuse('family_number_of_other', { name: `${atColleague.surname} ${atColleague.name}` });
    return takeOverCard(here, input.matricule!);
  }
  const restored = restoreRemovedCard(here, input);
  if (restored) return { cardId: restored, created: false };
  const added = addPatient(here, input);
  if (typeof added !== 'number') return refuse('matricule_in_use', { conflicts: added.conflicts });
  return { cardId: added, created: true };
}

function confirmationOf(
  { db }: DoctorData,
  card: PatientRow,
  found: { held: number | null; others: { id: number }[]; member: FamilyMember; outdated: boolean },
): RelinkConfirmation {
  const { held, others, member, outdated } = found;
  return {
    ...{ memberLocalPatientId: card.id, created: false, relationCreated: false, backendLinked: false },
    ...{ backendIdConflict: false, importedParents: 0, requiresRelinkConfirmation: true },
    ...(outdated && { confirmationOutdated: true }),
    currentOwner: fullName(card) || null,
    currentOwnerMatricule: cardWithOwnNumber(card).matricule || null,
    currentOwnerBackendId: held,
    dossierFamilyRelations: held ? dossierLinkFamilyRelations(db, card.id, held) : [],
    memberAccountDossiers: others.map(({ id }) => {
      const { surname, maidenName, name, matricule } = cardWithOwnNumber(requireCard(db, id));
      const familyRelations = dossierLinkFamilyRelations(db, id, member.patientId);
      return { id, surname, maidenName, name, matricule, familyRelations };
    }),
  };
}

const fullName = ({ surname, name }: PatientRow): string => [surname, name].filter(Boolean).join(' ');
