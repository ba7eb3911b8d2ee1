import { z } from 'zod';
import { addressFields } from '#shared/patients/address.ts';
import { birthDateFromMatricule, isPlaceholder } from '#shared/patients/matricule.ts';
import { relationTypes } from '#shared/patients/relations.ts';
import { oneOf, rowId, shortText } from '../../core/calls/fields.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import {
  cardOfMatricule,
  getPatientIdByBackendPatientId,
  type PatientCard,
  type PatientRow,
  readCard,
  resolvePseudoMatricule,
} from '../../patients/patients.ts';

const line = shortText.nullish();

/** Somebody of the family that an account of the patient app keeps, as the online agenda sends him. */
export const familyMember = z.object({
  patientId: rowId,
  /** The card that this doctor linked to the member's own account. */
  doctorExternalPatientId: rowId.nullish(),
  /** What the member is to the account's owner. */
  relationshipType: oneOf(...relationTypes).catch('other'),
  ...{ firstName: line, lastName: line, maidenName: line, title: line, gender: line },
  matricule: z.union([shortText, z.int().transform(String)]).nullish(),
  ...{ birthDate: line, phone: line, email: line, insurance: line, additionalInsurance: line },
  ...{ street: line, houseNumber: line, postalCode: line, city: line, country: line },
  /** In one line. It counts where there is no street. */
  address: line,
});
export type FamilyMember = z.output<typeof familyMember>;

/** Empty for a number that names nobody, such as zeros. */
export function matriculeOf({ matricule }: FamilyMember): string {
  const digits = matricule?.replace(/\D/g, '') ?? '';
  return isPlaceholder(digits) ? '' : digits;
}

export const birthDateOf = (member: FamilyMember): string | null =>
  member.birthDate?.trim().slice(0, 10) || birthDateFromMatricule(matriculeOf(member));

export const nameOf = ({ firstName: name, lastName: surname, maidenName }: FamilyMember) => ({
  ...{ name, surname, maidenName },
});

export const liveCard = (db: Database, id: number | null | undefined): PatientRow | undefined => {
  const card = id ? readCard(db, id) : undefined;
  return card?.deleted_at ? undefined : card;
};

/** The card that stands for a member: the one of which the service knows, else the one that holds his account. */
export const findLocalFamilyMember = (db: Database, member: FamilyMember): number | null =>
  liveCard(db, member.doctorExternalPatientId)?.id ?? getPatientIdByBackendPatientId(db, member.patientId);

/** The card of the member's number, removed ones included. */
export const cardOfMember = (db: Database, member: FamilyMember): PatientRow | undefined => {
  const matricule = matriculeOf(member);
  return matricule ? cardOfMatricule(db, matricule) : undefined;
};

/** What the app knows of a member, under the field names of a card. */
export const cardFieldsOfMember = (member: FamilyMember) => ({
  ...nameOf(member),
  title: member.title,
  matricule: matriculeOf(member),
  birthDate: member.birthDate?.trim().slice(0, 10),
  phone: member.phone,
  email: member.email,
  ...addressFields({ ...member, address: member.street?.trim() || member.address }),
  country: member.country,
  insurance: member.insurance,
  additionalInsurance: member.additionalInsurance,
});

/** What a new card takes from the app. */
export function familyMemberToCardInput(here: DoctorData, member: FamilyMember): PatientCard {
  const known = cardFieldsOfMember(member);
  const title = ['Monsieur', 'Madame'].find((each) => each === known.title?.trim());
  const birthDate = birthDateOf(member);
  const number = known.matricule
    ? {}
    : (resolvePseudoMatricule(here, { ...nameOf(member), birthDate, backendPatientId: member.patientId }) ??
      refuse('FAMILY_MEMBER_MISSING_IDENTITY'));
  return {
    ...known,
    ...number,
    birthDate,
    title,
    sex: title ? null : { M: 'male', F: 'female' }[member.gender ?? ''],
    insurance: known.insurance?.trim() || 'CNS',
  };
}
