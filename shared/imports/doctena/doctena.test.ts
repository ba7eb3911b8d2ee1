/*
 * Checks the import of Doctena accounts from its smallest rules up to its result. Dates and e-mail
 * addresses are tested on plain strings first. The later tests build partial accounts and
 * appointments, group them into persons, and in two cases review those persons against stored
 * cards. Account ids follow the order of the rows, so an expected list such as [['1', '3'], ['2']]
 * reads as two persons, the first with two accounts.
 */
import { expect, test } from 'vitest';
import { withCheckDigits } from '../../patients/matricule.ts';
import { type DoctenaAppointment, indexDoctenaAppointments } from './appointments.ts';
import { emailsForPatient } from './card-emails.ts';
import { birthDateDigitPatterns, birthDatesLikelySame, toIsoBirthDate } from './dates.ts';
import {
  canonicalEmail,
  classifyEmailOwner,
  correctEmailDomainTypo,
  dedupeEmails,
  emailMatchesPerson,
  makeEmailDomainCorrector,
  mergeEmailField,
} from './emails.ts';
import type { PatientIdentity } from './patients.ts';
import { type DoctenaAccount, groupDoctenaRowsIntoPersons } from './persons.ts';
import { reviewDoctena } from './review.ts';

// Slashes and dots mean day first, with or without leading zeros, while dashes are read only in
// the order year, month, day. A day that the calendar lacks, such as 31 February, gives null and
// doesn't roll over into March.
test.each([
  ['7/3/1985', '1985-03-07'],
  [' 1985-03-07 ', '1985-03-07'],
  ['07.03.1985', '1985-03-07'],
  ['1985-13-07', null],
  ['31.02.2000', null],
  ['7-3-1985', null],
])('the birth date %s', (written, date) => expect(toIsoBirthDate(written)).toBe(date));

test('birth dates that somebody may have mistyped', () => {
  const isLike = (one: string, other: string) => birthDatesLikelySame(one, other);
  // Day and month exchanged are one slip, and so is a single wrong digit in the year.
  expect([isLike('1985-03-07', '1985-07-03'), isLike('1985-03-07', '1986-03-07')]).toEqual([true, true]);
  // A different year and a different month together are too much for one slip. Two missing dates
  // must not count as alike, or accounts without a date would support each other.
  expect([isLike('1985-03-07', '1986-04-07'), isLike('', '')]).toEqual([false, false]);
  // The orders in which people put their birth date into an address: day first, year first, and
  // day first with a short year.
  expect(birthDateDigitPatterns('1985-03-07')).toEqual(['07031985', '19850307', '070385']);
});

test('e-mail addresses: one mailbox, its owner, and misspelt domains', () => {
  const tagged = 'Anna.Muller+doctor@googlemail.com';
  expect(canonicalEmail(tagged)).toBe('annamuller@gmail.com');
  // The untagged spelling replaces the tagged one although it comes later in the list.
  expect(dedupeEmails([tagged, 'annamuller@gmail.com'])).toEqual(['annamuller@gmail.com']);
  // "accueil" is a desk's word and "weber" has the four letters that a stranger's name needs, but
  // "jw" is too short to tell anything. On gmail.com even "accueil" says nothing, since the domain
  // is public.
  expect(
    ['accueil@clinic.lu', 'jos.weber@firm.lu', 'jw@firm.lu', 'accueil@gmail.com'].map(classifyEmailOwner),
  ).toEqual(['desk', 'stranger', null, null]);
  const anna = { names: [['muller', 'anna']], birthDates: ['1985-03-07'] };
  // The word "mulle" is a part of "muller", which is enough from four letters on.
  expect(emailMatchesPerson('mulle.a@pt.lu', anna)).toBe(true);
  // No name fits here, so the digits decide: 070385 is the birth date with a short year. The next
  // address has five digits, one fewer than the minimum of six.
  expect(emailMatchesPerson('x070385@pt.lu', anna)).toBe(true);
  expect(emailMatchesPerson('x07038@pt.lu', anna)).toBe(false);
  const known = new Set(['hotmail.com', 'hotmail.co', 'gmail.com']);
  // One letter differs from hotmail.com. The entry hotmail.co is two edits away, so just one
  // candidate is left, as a correction requires.
  expect(correctEmailDomainTypo('hotmeil.com', known)).toBe('hotmail.com');
  // Two exchanged letters are two edits, too many for the distance rule. This one comes from the
  // table of listed misspellings.
  expect(correctEmailDomainTypo('gmial.com', known)).toBe('gmail.com');
  // The domain must be in lower case and have an ending; otherwise nothing is corrected.
  expect([correctEmailDomainTypo('Gmial.com', known), correctEmailDomainTypo('gmial', known)]).toEqual([
    null,
    null,
  ]);
  // A firm of its own, which half the list works for.
  const ours = Array.from({ length: 5 }, (_, index) => `a${index}@gmaix.lu`);
  // Five uses reach TRUSTED_DOMAIN_MIN_COUNT, so the domain joins the trusted ones and is left as
  // it is.
  expect(makeEmailDomainCorrector(ours)('a0@gmaix.lu')).toBeNull();
});

// In turn: a misspelt domain gives way to the right one, text that is no address stays behind the
// new entry, a mere change of order or case counts as no change, and an invalid addition leaves
// the field alone.
test.each([
  ['anna@gmeil.com', ['anna@gmail.com'], 'anna@gmail.com'],
  ['no address, old@pt.lu', ['new@pt.lu'], 'new@pt.lu, no address, old@pt.lu'],
  ['B@pt.lu; a@pt.lu', ['a@pt.lu', 'b@pt.lu'], null],
  ['', ['nonsense'], null],
])('the field "%s" with %s', (stored, added, merged) => expect(mergeEmailField(stored, added)).toBe(merged));

/**
 * Every field is blank unless a test sets it, so a case shows just the evidence that it is about.
 */
const account = (values: Partial<DoctenaAccount>): DoctenaAccount => ({
  ...{ id: '1', firstName: '', lastName: '', ssn: '', email: '', mobile: '', street: '', houseNumber: '' },
  ...{ city: '', zip: '', country: '', birthDate: '', gender: '', dateCreated: '', lastSeen: '' },
  ...values,
});
const visit = (practicePatient: string, patientFirstName = '', patientLastName = ''): DoctenaAppointment => ({
  ...{ practicePatient, patientFirstName, patientLastName, status: 'Confirmed' },
  ...{ patientName: '', patientBirthday: '', appointmentBirthday: '' },
});
const group = (rows: readonly Partial<DoctenaAccount>[], visits: readonly DoctenaAppointment[] = []) =>
  groupDoctenaRowsIntoPersons(rows.map(account), indexDoctenaAppointments(visits));

test('accounts of one human being become one person, with the surname in its place', () => {
  // These rows use Marie as a first name twice. Account 5 below has Marie in its surname field,
  // and the expected person has the two names exchanged.
  const others = ['Marie', 'Marie', 'Paul'].map((firstName, index) => ({
    ...{ id: `o${index}`, firstName, lastName: `Weber${index}`, birthDate: `199${index}-01-01` },
  }));
  const persons = group(
    [
      {
        id: '1',
        firstName: 'Anna',
        lastName: 'Muller',
        birthDate: '1985-03-07',
        email: 'anna@gmial.com',
        lastSeen: '2',
      },
      { id: '2', firstName: 'Anna', lastName: 'Muller', birthDate: '1985-07-03', email: 'anna@gmail.com' },
      { id: '3', firstName: 'Anna', lastName: 'Muller' },
      { id: '4', firstName: 'Anna', lastName: 'Muller', birthDate: '1951-11-30' },
      { id: '5', firstName: 'Schmit', lastName: 'Marie', birthDate: '1970-05-05' },
      ...others,
    ],
    [visit('1'), visit('x', 'Marie', 'Schmit')],
  );
  // Accounts 1 and 2 have day and month exchanged and, once gmial.com is corrected, one mailbox.
  // Account 3 has no birth date and could belong to either Anna Muller, so it stays alone.
  expect(persons.slice(0, 3)).toMatchObject([
    {
      doctenaIds: ['1', '2'],
      emails: ['anna@gmail.com'],
      emailFixes: [{ from: 'anna@gmial.com' }],
      seen: true,
    },
    { doctenaIds: ['3'], birthDate: null, seen: false },
    { doctenaIds: ['4'], seen: false },
  ]);
  // The appointment in the name of Marie Schmit is filed under the id "x", not "5", so she doesn't
  // count as seen.
  expect(persons[3]).toMatchObject({ surname: 'Schmit', name: 'Marie', seen: false });
});

test('no child gets the record of its mother, nor she its own', () => {
  // The cards have no birth date of their own. It has to come from the first eight digits of the
  // matricule.
  const card = (id: number, name: string, day: string, phone = '621111111'): PatientIdentity => ({
    ...{ id, name, surname: 'Muller', maiden_name: null, matricule: withCheckDigits(`${day}101`) },
    ...{ no_matricule: null, birth_date: null, phone, additional_phone: null, email: null },
  });
  const [mother, child] = [card(1, 'Anna', '19850307'), card(2, 'Tom', '20150304')];
  const persons = group(
    [
      {
        id: '1',
        firstName: 'Anna',
        lastName: 'Muller',
        birthDate: '1985-03-07',
        mobile: '621111111',
        email: 'a@pt.lu',
      },
      { id: '2', firstName: 'Lea', lastName: 'Muller', birthDate: '2018-01-01', mobile: '621111111' },
      // The mother's account, with the birth date of the child for whom she booked.
      { id: '3', firstName: 'Anna', lastName: 'Muller', birthDate: '2015-03-04', mobile: '621111111' },
    ],
    ['1', '2', '3'].map((id) => visit(id)),
  );
  const { rows, index } = reviewDoctena(persons, [mother, child], 'all');
  const matched = rows.flatMap(({ person, found }) =>
    found.kind === 'match' ? [[person.doctenaIds[0], found.match.patient.id]] : [],
  );
  expect(matched).toEqual([['1', 1]]);
  // Lea shares surname and telephone with both cards but is neither of them. The third account has
  // the mother's name and the child's birth date, so it must not be matched to either.
  expect(rows.map(({ found }) => found.kind)).toEqual(['match', 'unmatched', 'conflict']);
  // Her address serves for the child all the same, whose family it is.
  expect(emailsForPatient(child, persons[0]!, index)).toEqual(['a@pt.lu']);
});

const namesake = (id: string, values: Partial<DoctenaAccount>) => ({
  ...{ id, firstName: 'Maria', lastName: 'Silva', birthDate: '1980-03-07' },
  ...values,
});
/**
 * The birth dates in these numbers, 7 and 17 March 1980, differ by one digit. Only the numbers
 * show that these are two women and not one mistyped date.
 */
const [first, second] = [withCheckDigits('19800307101'), withCheckDigits('19800317202')];

// Each case lists what the accounts have besides the common name and birth date, then the persons
// expected. In the last one, account 1 could belong to either number, and its telephone ties it to
// account 3. Account 4 has nothing to choose by and stays alone.
test.each<[string, Partial<DoctenaAccount>[], string[][]]>([
  [
    'two numbers',
    [
      { ssn: first, mobile: '621111111' },
      { ssn: second, birthDate: '1980-03-17', mobile: '621111111' },
    ],
    [['1'], ['2']],
  ],
  ['nothing but nearly the same birth date', [{}, { birthDate: '1980-03-17' }], [['1'], ['2']]],
  [
    'a mailbox, once misspelt',
    [{ email: 'm@gmail.com' }, { email: 'm@gmial.com', birthDate: '1980-03-17' }],
    [['1', '2']],
  ],
  [
    'a mistyped number',
    [{ ssn: first }, { ssn: `${first.slice(0, 12)}${(+first[12]! + 1) % 10}` }],
    [['1', '2']],
  ],
  [
    'one birth date and two numbers: a telephone tells',
    [
      { mobile: '621222222' },
      { ssn: first },
      { ssn: withCheckDigits('19800307303'), mobile: '621222222' },
      {},
    ],
    [['1', '3'], ['2'], ['4']],
  ],
])('namesakes with %s', (_, accounts, persons) => {
  const rows = accounts.map((values, index) => namesake(String(index + 1), values));
  expect(group(rows).map(({ doctenaIds }) => doctenaIds)).toEqual(persons);
});

// The third column is the birth date given with each account's appointment, or null for no
// appointment. In the first case account 3 joins the child by telephone although it was booked
// under 1953, and account 2 with the same booked date stays apart.
test.each<[string, Partial<DoctenaAccount>[], (string | null)[], string[][]]>([
  [
    'an old namesake of a child: only a telephone they share tells',
    [
      { birthDate: '2020-05-05', mobile: '621111111' },
      { mobile: '621222222' },
      { mobile: '621111111' },
      // Nobody knows whose this one is.
      {},
    ],
    [null, '1953-01-01', '1953-01-01', null],
    [['1', '3'], ['2'], ['4']],
  ],
  ['the same birth date', [{}, {}, {}], ['1980-03-07', '1980-03-07', null], [['1', '2', '3']]],
  ['two birth dates', [{}, {}], ['1953-01-01', '2020-05-05'], [['1'], ['2']]],
])('accounts without a birth date, booked under %s', (_, accounts, booked, persons) => {
  const rows = accounts.map((values, index) => namesake(String(index + 1), { birthDate: '', ...values }));
  // The account's id in the appointment ties the two together, so an account with null gets no
  // appointment at all.
  const visits = booked.flatMap((appointmentBirthday, index) =>
    appointmentBirthday ? { ...visit(String(index + 1), 'Maria', 'Silva'), appointmentBirthday } : [],
  );
  expect(group(rows, visits).map(({ doctenaIds }) => doctenaIds)).toEqual(persons);
});

test('of a person’s numbers, the one with right check digits counts', () => {
  // Raises the last check digit by one, with 9 becoming 0, so that the length stays right and only
  // the check fails.
  const mistyped = `${first.slice(0, 12)}${(+first[12]! + 1) % 10}`;
  // The mistyped number is on the account seen last, so recency alone would choose the wrong one.
  const rows = [
    namesake('1', { ssn: mistyped, lastSeen: '2' }),
    namesake('2', { ssn: first, lastSeen: '1' }),
  ];
  expect(group(rows)).toMatchObject([{ matricule: first }]);
});

test('a namesake’s address is asked about before it goes to a card', () => {
  const card = (id: number, matricule: string): PatientIdentity => ({
    ...{ id, name: 'Maria', surname: 'Silva', maiden_name: null, matricule, no_matricule: null },
    ...{ birth_date: null, phone: '621111111', additional_phone: null, email: null },
  });
  const found = (values: Partial<DoctenaAccount>, cards = [card(1, first)]) => {
    const persons = group([namesake('1', { email: 'maria@pt.lu', ...values })], [visit('1')]);
    return reviewDoctena(persons, cards, 'email').rows.map((row) => row.found);
  };
  const question = [{ kind: 'conflict', suggested: 'skip' }];
  expect(found({})).toMatchObject([{ kind: 'match' }]);
  // The birth date is one digit off, and the telephone on the card makes up for it. Without the
  // telephone, or with a number of her own that differs, it becomes a question.
  expect(found({ birthDate: '1980-03-17', mobile: '621111111' })).toMatchObject([{ kind: 'match' }]);
  expect(found({ birthDate: '1980-03-17' })).toMatchObject(question);
  expect(found({ birthDate: '1980-03-17', mobile: '621111111', ssn: second })).toMatchObject(question);
  // Either of two women who were born on one day.
  expect(found({}, [card(1, first), card(2, withCheckDigits('19800307303'))])).toMatchObject(question);
});
