import { withCheckDigits } from './matricule.ts';
import type { Person, SamePerson } from './same-person.ts';

/**
 * Two entries that look alike, and what each place that asks whether they are one person's must make of them: each goes by
 * the harm that a mistake does there.
 */
export interface Pair {
  title: string;
  /** As the patient app, a laboratory or another program's export names him. A laboratory gives no birth date. */
  given: Person;
  card: Person;
  /** Joining cards. */
  cards: SamePerson;
  /** The card that the online service has for an app account. Null where nothing tells. */
  account: 'his' | 'stranger' | null;
  /** A laboratory's result under the card's number. Null if they have none in common. */
  lab: 'filed' | 'waits' | null;
  /** An export's patient, while the card is here. */
  import: 'same' | 'asks' | 'new';
}

const born = '1985-07-14';
const number = withCheckDigits('19850714123');
const numbered = { matricule: number, birthDate: born };
const otherNumber = { matricule: withCheckDigits('19850714456'), birthDate: born };
const madeUp = (matricule: string) => ({ matricule, noMatricule: true, birthDate: born });
const bornOn = (birthDate: string) => ({ matricule: '', birthDate });
/** Under his mother's number. */
const newborn = { matricule: number, birthDate: '2026-03-01' };
const undated = { matricule: number };

type Row = [string, object, string, object, Pair['cards'], Pair['account'], Pair['lab'], Pair['import']];
// biome-ignore format: a table
const rows: Row[] = [
  // One person.
  ['Thill, Jos', numbered, 'Thill, Joseph', numbered, 'different', 'his', 'waits', 'asks'],
  ['Thill, Nic', numbered, 'Thill, Nicolas', numbered, 'different', 'his', 'waits', 'asks'],
  ['Thill, Carol', numbered, 'Thill, Carole', numbered, 'different', 'his', 'waits', 'asks'],
  ['Thill, Jos', bornOn(born), 'Thill, Joseph', bornOn(born), 'different', 'his', null, 'new'],
  ['Thill, Lena', bornOn(born), 'Thill, Helena', numbered, 'different', 'his', null, 'new'],
  ['Thill, Jean', numbered, 'Thill, Jean-Pierre', numbered, 'ask', 'his', 'filed', 'asks'],
  ['Thill, Anne', numbered, 'Weber, Anne', numbered, 'same', 'his', 'filed', 'same'],
  ['Ferreira da Silva, Ana', numbered, 'Silva, Ana', numbered, 'same', 'his', 'filed', 'same'],
  ['Sohn, Anne', numbered, 'Weber, Anne', { ...numbered, maidenName: 'Sohn' }, 'same', 'his', 'filed', 'same'],
  ['Thill, Anne', bornOn(born), 'Weber, Anne', bornOn(born), 'ask', 'his', null, 'asks'],
  ['Ferreira da Silva, Ana', bornOn(born), 'Silva, Ana', bornOn(born), 'ask', 'his', null, 'asks'],
  ['Thill, Anne', bornOn('1985-11-04'), 'Thill, Anne', bornOn(born), 'different', 'his', null, 'new'],
  ['Thill, Anne', bornOn('1958-07-14'), 'Thill, Anne', bornOn(born), 'different', 'his', null, 'new'],
  ['Thill, Anne', madeUp('1985071400001'), 'Thill, Anne', madeUp('1985071400002'), 'same', 'his', null, 'same'],
  ['KOZLOWSKI, MALGORZATA', numbered, 'Kozłowski, Małgorzata', numbered, 'same', 'his', 'filed', 'same'],
  ['GUDMUNDSDOTTIR, SIGRIDUR', numbered, 'Guðmundsdóttir, Sigríður', numbered, 'same', 'his', 'filed', 'same'],
  ["DIAYE, N'DEYE", numbered, "N'Diaye, N'Deye", numbered, 'same', 'his', 'filed', 'same'],
  ['SHARMA, PREM', numbered, 'Sharma, Prem', numbered, 'same', 'his', 'filed', 'same'],
  ['SHARMA, PREM KUMAR', numbered, 'Sharma, Prem', numbered, 'ask', 'his', 'filed', 'asks'],
  ['KOZLOWSKI, PAWEL', bornOn(born), 'Kozłowski, Paweł', bornOn(born), 'same', 'his', null, 'same'],
  // Two people: twins, newborns and their mothers, father and son.
  ['Thill, Lou', otherNumber, 'Thill, Léa', numbered, 'different', 'stranger', null, 'new'],
  ['Thill, Bébé', newborn, 'Thill, Louise', numbered, 'different', 'stranger', 'waits', 'new'],
  ['Thill, Fille', newborn, 'Thill, Louise', numbered, 'different', 'stranger', 'waits', 'new'],
  ['Thill, Louis', newborn, 'Thill, Louise', numbered, 'different', 'stranger', 'waits', 'new'],
  ['Thill, Bébé Anne', newborn, 'Thill, Anne', numbered, 'different', 'stranger', 'waits', 'new'],
  ['Thill, Bébé Anne', undated, 'Thill, Anne', numbered, 'ask', null, 'waits', 'asks'],
  ['Sohn, BB1 Anne', undated, 'Sohn, Anne', numbered, 'ask', null, 'waits', 'asks'],
  ['Thill, Nouveau-née Anne', undated, 'Thill, Anne', numbered, 'ask', null, 'waits', 'asks'],
  ['Thill, B.B. Anne', undated, 'Thill, Anne', numbered, 'ask', null, 'waits', 'asks'],
  ['Thill, Prématurée Anne', undated, 'Thill, Anne', numbered, 'ask', null, 'waits', 'asks'],
  ['Thill, Fille de Anne', undated, 'Thill, Anne', numbered, 'ask', null, 'waits', 'asks'],
  ['Thill, N.N. Anne', undated, 'Thill, Anne', numbered, 'ask', null, 'waits', 'asks'],
  ['Thill, Prém. Anne', undated, 'Thill, Anne', numbered, 'ask', null, 'waits', 'asks'],
  ['Nair, Bébé Prema', undated, 'Nair, Prema', numbered, 'ask', null, 'waits', 'asks'],
  ['Thill, NV-NE Anne', undated, 'Thill, Anne', numbered, 'ask', null, 'waits', 'asks'],
  ['Thill, Newborn Anne', undated, 'Thill, Anne', numbered, 'ask', null, 'waits', 'asks'],
  ['Thill, Enf. Anne', undated, 'Thill, Anne', numbered, 'ask', null, 'waits', 'asks'],
  ['Thill, Jean', bornOn('1987-11-02'), 'Thill, Jean', bornOn('1955-03-12'), 'different', 'stranger', null, 'new'],
];

export const pairs = rows.map(([one, ofOne, other, ofOther, cards, account, lab, ofImport]): Pair => {
  const [given, card] = [personOf(one, ofOne), personOf(other, ofOther)];
  const title = `${given.birthDate ?? 'undated'} ${one}/${other}`;
  return { title, given, card, cards, account, lab, import: ofImport };
});

function personOf(names: string, known: object): Person {
  const [surname, name] = names.split(', ');
  return { surname, name, ...known };
}
