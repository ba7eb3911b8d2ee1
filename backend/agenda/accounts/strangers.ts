import { setTimeout as wait } from 'node:timers/promises';
import { compareCards, type Person, personOf } from '#shared/patients/same-person.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { isAlike, mayBeHisCard } from './alike.ts';
import { readFamilies } from './families.ts';
import { birthDateOf as birthDateOfMember, type FamilyMember, matriculeOf, nameOf } from './family-member.ts';

/** A card whose number the service has for an account of the patient app. */
export interface NumberedCard {
  account: number;
  /** The account's holder, as the service describes him. */
  holder: Person;
  card: Parameters<typeof personOf>[0];
}

/**
 * Tells of each card whether it is a stranger's: the service keeps one number for all places of a doctor. A parent may
 * use the app for a child's card, so it is null where the account's family can't be read now.
 */
export async function areStrangers(
  here: DoctorData,
  numbered: readonly NumberedCard[],
  readFamiliesOf: FamilyReader,
): Promise<(boolean | null)[]> {
  const isOther = numbered.map(({ holder, card }) => !mayBeHisCard(holder, personOf(card)));
  const asked = new Set(numbered.flatMap(({ account }, index) => (isOther[index] ? account : [])));
  const families = asked.size ? await readFamiliesOf(here, [...asked]) : new Map<number, FamilyMember[]>();
  return numbered.map(({ account, card }, index) => {
    if (!isOther[index]) return false;
    const isHis = (member: FamilyMember) => {
      const [relative, other] = [personOfMember(member), personOf(card)];
      return compareCards(relative, other) === 'same' || isAlike(relative, other);
    };
    const family = families.get(account);
    return family ? !family.some(isHis) : null;
  });
}

const personOfMember = (member: FamilyMember): Person => ({
  ...nameOf(member),
  matricule: matriculeOf(member),
  birthDate: birthDateOfMember(member),
});

/** Reads the families of these accounts. One that can't be read now is missing. */
export type FamilyReader = (
  here: DoctorData,
  accounts: readonly number[],
) => Promise<Map<number, FamilyMember[]>>;

/** A page asks for the same days again and again. */
const KEPT_MS = 600_000;
/** The agenda's days wait for this. What arrives later counts the next time. */
const LONGEST_MS = 3_000;
const kept = new WeakMap<Database, KeptFamilies>();

interface KeptFamilies {
  known: Map<number, { at: number; family: FamilyMember[] }>;
  /** For each account that is being read: ends with the answer, or when it has taken too long. */
  asked: Map<number, Promise<unknown>>;
}

/**
 * Reads each family every ten minutes at most. While the service is away, what was read before still helps, and only the
 * first looks wait for it.
 */
export const keptFamilies: FamilyReader = async (here, accounts) => {
  const { known, asked } = kept.get(here.db) ?? { known: new Map(), asked: new Map() };
  kept.set(here.db, { known, asked });
  const isOld = (account: number) => Date.now() - (known.get(account)?.at ?? 0) > KEPT_MS;
  const missing = accounts.filter((account) => isOld(account) && !asked.has(account));
  if (missing.length) {
    const reading = freshFamilies(here, missing).then((read) => {
      for (const [account, family] of read) known.set(account, { at: Date.now(), family });
      for (const account of missing) asked.delete(account);
    });
    const answered = Promise.race([reading, wait(LONGEST_MS, null, { ref: false })]);
    for (const account of missing) asked.set(account, answered);
  }
  await Promise.all(accounts.map((account) => asked.get(account)));
  return new Map(
    accounts.flatMap((account) => {
      const family = known.get(account)?.family;
      return family ? [[account, family]] : [];
    }),
  );
};

export const freshFamilies: FamilyReader = (here, accounts) =>
  readFamilies(here, accounts).catch((error) => {
    console.error('The families of some accounts are unknown:', (error as Error).message);
    return new Map();
  });
