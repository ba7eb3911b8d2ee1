import { asArray, asObject } from '#shared/json.ts';
import type { DoctorData } from '../../core/database.ts';
import {
  addPatientRelation,
  findMatriculeOwnerInOtherDbs,
  findPatientCandidatesByContacts,
  getPatientIdByBackendPatientId,
  type PatientCard,
  prepareSearch,
  relationExistsBetween,
  resolvePseudoMatricule,
} from '../../patients/patients.ts';
import { readList } from '../online/fields.ts';
import { askOnlineAgenda } from '../online/request.ts';
import { cardWithOwnNumber, compareWithCard, type FieldDifference } from './differences.ts';
import {
  birthDateOf,
  cardFieldsOfMember,
  type FamilyMember,
  familyMember,
  findLocalFamilyMember,
  liveCard,
  matriculeOf,
  nameOf,
} from './family-member.ts';

/** A member of a family in the patient app, and what this doctor has of him. */
export interface FamilyMemberStatus extends FamilyMember {
  localPatientId: number | null;
  relationExistsLocally: boolean;
  /** The member's account is linked to that card. */
  backendIdLinked: boolean;
  /** Cards that may be his, while none is known. */
  localMatches: ReturnType<typeof findPatientCandidatesByContacts>;
  otherDoctorMatch: ReturnType<typeof findMatriculeOwnerInOtherDbs>;
  /** What the app knows otherwise than the card, and the card. Only for a card that is linked in both ways. */
  changedFields: FieldDifference[];
  localDossier: PatientCard | null;
}

/** Reads the families of these accounts, by account. */
export async function readFamilies(
  here: DoctorData,
  accounts: readonly number[],
): Promise<Map<number, FamilyMember[]>> {
  const answer = await askOnlineAgenda(here, 'POST patients/family/by-ids', {
    json: { patientIds: accounts },
    ifLost: 'read',
  });
  const families = asObject(asObject(answer).families);
  return new Map(
    accounts.map((account) => [
      account,
      readList(asArray(families[account]), (entry) => familyMember.safeParse(entry).data ?? null),
    ]),
  );
}

/** The same, but without any family while the service is away. */
async function getFamiliesFromBackend(here: DoctorData, accounts: readonly number[]) {
  try {
    return await readFamilies(here, accounts);
  } catch (error) {
    console.error('getFamiliesFromBackend failed:', (error as Error).message);
    return new Map<number, FamilyMember[]>();
  }
}

export async function getPatientFamiliesWithLocalStatus(
  here: DoctorData,
  accounts: readonly number[],
): Promise<Record<string, FamilyMemberStatus[]>> {
  const asked = [...new Set(accounts)];
  const families = asked.length ? await getFamiliesFromBackend(here, asked) : [];
  await prepareSearch(here.db);
  return Object.fromEntries(
    [...families].map(([account, members]) => {
      const anchor = getPatientIdByBackendPatientId(here.db, account);
      return [account, members.map((member) => statusOf(here, member, anchor))];
    }),
  );
}

function statusOf(here: DoctorData, member: FamilyMember, anchor: number | null): FamilyMemberStatus {
  const { db } = here;
  const card = liveCard(db, findLocalFamilyMember(db, member));
  const relationExistsLocally = Boolean(anchor && card && relationExistsBetween(db, anchor, card.id));
  const backendIdLinked = card?.backend_patient_id === member.patientId;
  const linked = relationExistsLocally && backendIdLinked ? card : undefined;
  const localMatches = card
    ? []
    : findPatientCandidatesByContacts(db, {
        ...nameOf(member),
        matricule: matriculeOf(member),
        birthDate: birthDateOf(member),
      }).filter(({ id }) => id !== anchor);
  return {
    ...member,
    localPatientId: card?.id ?? null,
    relationExistsLocally,
    backendIdLinked,
    localMatches,
    otherDoctorMatch: card || localMatches.length ? null : cardAtColleague(here, member),
    changedFields: linked ? compareWithCard(cardFieldsOfMember(member), linked) : [],
    localDossier: linked ? cardWithOwnNumber(linked) : null,
  };
}

/** A generated number finds the card, but isn't the person's: it isn't shown. */
function cardAtColleague(here: DoctorData, member: FamilyMember) {
  const matricule = matriculeOf(member);
  if (matricule) return findMatriculeOwnerInOtherDbs(here.doctor, matricule);
  const made = resolvePseudoMatricule(here, {
    ...nameOf(member),
    birthDate: birthDateOf(member),
    backendPatientId: member.patientId,
  });
  const found = made && findMatriculeOwnerInOtherDbs(here.doctor, made.matricule);
  return found && { ...found, matricule: made.noMatricule ? '' : found.matricule };
}

/** Gives a card the relations of its account's family, as far as the relatives have cards. Returns how many are new. */
export async function syncFamilyRelationsForLinkedPatient(
  here: DoctorData,
  cardId: number,
  account: number,
): Promise<number> {
  const family = (await getFamiliesFromBackend(here, [account])).get(account) ?? [];
  const added = family.filter((member) => {
    const relative = findLocalFamilyMember(here.db, member);
    if (!relative || !liveCard(here.db, cardId)) return false;
    return addPatientRelation(here, cardId, relative, member.relationshipType, {
      patientBackendPatientId: account,
      relatedBackendPatientId: member.patientId,
    }).created;
  });
  return added.length;
}
