/** One person among several who share a matricule in an XML export. */
export interface CollidingPerson {
  gecamedId: string | null;
  firstName: string;
  lastName: string;
  maidenName: string;
  birthday: string;
  insurance: string;
  xmlFiles: string[];
  firstPhysicianId: string | null;
  latestIncidentDate: string | null;
  consultations: number;
  prescriptions: number;
  fixedDataTypes: string[];
  files: number;
  memos: number;
}

export interface Collision {
  matricule: string;
  people: CollidingPerson[];
}

/**
 * The CSV writes its counts in this order, so a change here needs the same change in its header.
 */
export const personKinds = ['consultations', 'texts', 'fixed_data', 'files', 'memos'] as const;
export type PersonKind = (typeof personKinds)[number];

/**
 * The three kinds without a case of their own are also names of number fields, and are read
 * directly. A new kind needs such a field or a case here.
 */
export const countOf = (person: CollidingPerson, kind: PersonKind): number =>
  kind === 'texts'
    ? person.prescriptions
    : kind === 'fixed_data'
      ? person.fixedDataTypes.length
      : person[kind];
