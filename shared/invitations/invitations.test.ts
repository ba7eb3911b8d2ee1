/*
 * Checks the way of an invitation wave, from the contacts typed on a card to the messages that
 * leave. Phone numbers, addresses, SMS lengths, proposed texts and account settings are tested on
 * their own, with literal values. The audience tests share small builders: one makes a card,
 * another an invitation that points to it by doctor and card number, and the lists are computed
 * from both. Where a day matters, it is passed in, so the results don't depend on the clock.
 */
import { expect, test } from 'vitest';
import {
  buildInviteAudience,
  countInviteStats,
  indexInvitesByPatient,
  lastVisitCutoffs,
  pickInviteRecipients,
  type SentInvite,
} from './audience.ts';
import { defaultInviteComposerValues, withSenderName } from './composer.ts';
import { addressesIn, type InviteCard, mergeInvitePeople, patientsOf } from './people.ts';
import { toInternationalPhone } from './phone-numbers.ts';
import { countSmsSegments, toGsmFriendlyText } from './sms-length.ts';
import { defaultSmsSender, normalizeSmsSettings, toSmsProviderSettings } from './sms-provider.ts';
import { inviteEmailSignature, inviteSmsFooter, inviteSubject } from './texts.ts';

test.each([
  ['+352 621 123 456', '+352621123456'],
  ['621 123 456', '+352621123456'],
  ['352621123456', '+352621123456'],
  ['0033 6 12 34 56 78', '+33612345678'],
  ['+33 (0)6 12 34 56 78', '+33612345678'],
  ['49171234567', '+49171234567'],
  ['06 12 34 56 78', null],
  ['1234', null],
])('the SMS form of "%s" is %s', (typed, phone) => expect(toInternationalPhone(typed)).toBe(phone));

test.each([
  ['a@b.lu; c@d.lu', ['a@b.lu', 'c@d.lu']],
  ['a@b.lu c@d.lu', ['a@b.lu', 'c@d.lu']],
  // "dupont@b.lu" may well be somebody else.
  ['jean dupont@b.lu', []],
])('"%s" holds the addresses %j', (field, addresses) => expect(addressesIn(field)).toEqual(addresses));

// A single SMS holds 160 characters of the GSM alphabet, but each part of a longer one only 153,
// so 307 (2 × 153 + 1) needs three. "€" counts twice: 81 make 162. "é" belongs to the alphabet,
// while one "ê" turns the whole text into UTF-16, with room for 70 units; an emoji takes two of
// them.
test.each([
  ['', 0, 0],
  ['a'.repeat(160), 160, 1],
  ['a'.repeat(161), 161, 2],
  ['a'.repeat(307), 307, 3],
  ['€'.repeat(81), 162, 2],
  [`é${'a'.repeat(99)}`, 100, 1],
  [`ê${'a'.repeat(69)}`, 70, 1],
  [`ê${'a'.repeat(70)}`, 71, 2],
  ['🙂', 2, 1],
])('an SMS: %#', (text, length, segments) =>
  expect(countSmsSegments(text)).toMatchObject({ length, segments }),
);

test('an SMS loses only what would make it dearer', () => {
  const text = toGsmFriendlyText('« Être à l’hôpital » … 🙂');
  // "à" stays because the GSM alphabet has it. The emoji has no plain substitute, so it is kept
  // and reported below.
  expect(text).toBe('" Etre à l\'hopital " ... 🙂');
  expect(countSmsSegments(text).nonGsmChars).toEqual(['🙂']);
});

const profile = { title: 'Dr', name: 'Anna', surname: 'Weber', telephone: '26 12 34', localite: 'Diekirch' };
const doctor = {
  ...{ code: 'A', name: 'Dr Anna Weber', profile, canSend: true, configured: true },
  ...{ provider: 'twilio', sender: '' },
};

test('the proposed texts name the sender, and follow his name until their end is changed', () => {
  expect(inviteSmsFooter('Cabinet', { email: 'a@b.lu' })).toBe(
    'Pour ne plus recevoir ces SMS, écrivez à a@b.lu\nCabinet',
  );
  expect(inviteEmailSignature('Cabinet', profile)).toMatch(/regards,\n\nCabinet\nDiekirch\nTel. 26 12 34$/);
  // Months count from 0, so this is 30 November, and yet the subject names 1 January rather than 1
  // December.
  expect(inviteSubject(new Date(2026, 10, 30))).toBe(
    'Rendez-vous à partir du 1er janvier / Terminbuchung ab 1. Januar / Appointments from January 1',
  );
  // The account stores no sender, so one is made from the title and surname.
  expect(defaultInviteComposerValues([doctor], [], null)).toMatchObject({ smsSender: 'DrWeber' });
  expect(defaultSmsSender({ title: 'Dr', surname: 'Weiß' })).toBe('DrWeiss');
  const draft = defaultInviteComposerValues([doctor], [], 'Cabinet du Parc');
  // The SMS text still ends with the old footer and the SMS sender still derives from the old
  // name, so both follow the new one. "Bonjour" doesn't end with the old signature, so it counts
  // as the user's own text and stays.
  const renamed = withSenderName({ ...draft, emailText: 'Bonjour' }, 'Cabinet Nord', profile);
  expect(renamed).toMatchObject({ smsSender: 'CabinetNord', emailText: 'Bonjour' });
  expect(renamed.smsText).toMatch(/appelez le 26 12 34\nCabinet Nord$/);
});

test('an SMS account is saved with its own credentials and a sender', () => {
  const stored = normalizeSmsSettings({ sms_provider: 'twilio', twilio_auth_token: 'x' });
  const value = {
    ...stored,
    sms_provider: 'smstools',
    smstools_client_id: ' 7 ',
    smstools_client_secret: 's',
  };
  // toEqual also fails on a leftover Twilio token. The sender has one key for both providers,
  // whatever its name says.
  expect(toSmsProviderSettings(value, 'DrWeber')).toEqual({
    ...{ sms_provider: 'smstools', smstools_client_id: '7', smstools_client_secret: 's' },
    twilio_sms_sender: 'DrWeber',
  });
});

/**
 * Ids need a single digit, or the matricule would no longer have 13. Without phone and email, a
 * card has just the contacts that its test gives it.
 */
const card = (id: number, more: Partial<InviteCard> = {}): InviteCard => ({
  ...{ id, surname: 'Muster', maiden_name: null, name: `P${id}`, phone: null, email: null, last_visit: null },
  ...{ matricule: `1990010${id}00000`, no_matricule: 1, birth_date: null },
  ...more,
});
const sent = (id: number, contact: Partial<SentInvite>): SentInvite => ({
  ...{ id: 1, status: 'sent', created_at: '2026-01-01', patient: `A:${id}`, doctor: 'A' },
  ...contact,
});
const none = { skipped: new Set<string>(), corrected: new Set<string>(), app: false, extra: false };

test('each patient is on the list where something can be done for him', () => {
  const patients = patientsOf('A', [
    card(1, { phone: '621 000 001', last_visit: '2026-05-01 10:00:00' }),
    card(2, { phone: '06 12 34 56 78' }),
    card(3, { phone: '621 000 003, 621 000 033' }),
    card(4, { phone: '621 000 004' }),
    card(5, { phone: '621 000 005' }),
    card(6, { phone: '621 000 006' }),
    card(7, { email: 'p7@b.lu' }),
  ]);
  // A:3 keeps a second number that wasn't used, A:4 failed for good at his only one, and the
  // invitation of A:6 was called off, which leaves his number free again.
  const invites = [
    sent(3, { phone: '+352621000003' }),
    sent(4, { phone: '+352621000004', status: 'failed', error_code: '21614' }),
    sent(6, { phone: '+352621000006', status: 'skipped', skip_reason: 'campaign_cancelled' }),
  ];
  const index = indexInvitesByPatient(invites, 'sms', false);
  const data = { index, registered: new Set(['A:5']), cutoffs: lastVisitCutoffs('2026-12-26') };
  const choice = { marks: none, window: 'all' as const, countries: [], only: null };
  const audience = buildInviteAudience(patients, 'sms', data, choice);
  const ids = Object.entries(audience.lists).map(([list, on]) => [list, on.map(({ id }) => id).join()]);
  // A:2 has a number that can't be brought into international form, so he has to be fixed. A:4 is
  // on two lists: invited, and to be fixed because no other contact is left. A:7 has no telephone
  // and is on none.
  expect(Object.fromEntries(ids)).toEqual({
    fix: 'A:2,A:4',
    receive: 'A:1,A:6',
    skipped: '',
    invited: 'A:3,A:4',
    app: 'A:5',
  });
  // The new contact is the second number of A:3, which isn't in the total because marks.extra is
  // off. Only A:1 came since 2025-12-26, the cutoff of one year.
  expect(audience).toMatchObject({ newContacts: 1, total: 4, visits: { all: 4, 1: 1 } });
  // Any channel counts here, so A:7 is among the never invited, with A:1, A:2 and A:6.
  expect(countInviteStats(patients, data.registered, [index])).toEqual({ app: 1, invited: 2, never: 4 });

  const corrected = new Set(['A:4']);
  const again = patientsOf('A', [card(3, { phone: '621 000 033' }), card(4, { phone: '621 000 044' })]);
  // A:3 gets through by extra, at his unused number. A:4 gets through as corrected, which doesn't
  // depend on extra; the index still holds the failure at his old number.
  const marks = { ...none, corrected, extra: true };
  const { destinations } = buildInviteAudience(again, 'sms', data, { ...choice, marks });
  expect([...destinations]).toEqual([
    ['A:3', ['+352621000033']],
    ['A:4', ['+352621000044']],
  ]);
});

test('a family with one telephone gets one SMS, and the first patient is taken whatever the limit', () => {
  const destinations = new Map([
    ['mother', ['+352621000001', '+352621000002']],
    ['child', ['+352621000001']],
    ['neighbour', ['+352621000003']],
  ]);
  // The mother comes first and brings both numbers despite the limit of 1. The child adds no new
  // number and costs nothing; the neighbour would make it three, so picking stops there.
  expect(pickInviteRecipients(destinations, 1)).toMatchObject({
    count: 2,
    ids: new Set(['mother', 'child']),
  });
  // Recipients are pairs of patient and contact, so the shared number is listed twice: 2 + 1 + 1,
  // for three messages.
  expect(pickInviteRecipients(destinations).recipients).toHaveLength(4);
});

test('a practice invites each person once, and never takes strangers for one', () => {
  const paul = { name: 'Paul', birth_date: '1990-01-01', email: 'paul@b.lu' };
  const anna = { name: 'Anna', matricule: '1985071412341', no_matricule: null, email: 'anna@b.lu' };
  const cards = [
    { ...card(1, { ...anna, last_visit: '2025-01-01' }), doctor: 'A' },
    { ...card(2, { ...anna, email: 'anna@new.lu', last_visit: '2026-01-01' }), doctor: 'B' },
    // His mother's number, by mistake.
    { ...card(3, { ...anna, name: 'Luc' }), doctor: 'B' },
    { ...card(4, { email: 'd@b.lu' }), doctor: 'C' },
    // Somebody was asked about them: Eva is Evelyne, and the two of one name and birth date are strangers.
    { ...card(5, { name: 'Eva', email: 'e@b.lu', uuid: 'e1', answers: { e2: true } }), doctor: 'A' },
    { ...card(6, { name: 'Evelyne', uuid: 'e2', answers: { e1: true } }), doctor: 'B' },
    { ...card(7, { ...paul, uuid: 'f1', answers: { f2: false } }), doctor: 'A' },
    { ...card(8, { ...paul, uuid: 'f2', answers: { f1: false } }), doctor: 'B' },
  ];
  const { patients, withoutAccount } = mergeInvitePeople(cards, new Set(['A', 'B']));
  expect(withoutAccount).toBe(1);
  // Anna keeps the id of her first card, but her email comes from the one with the latest visit,
  // which also leads the copies. Luc shares her matricule and stays apart because his first name
  // differs.
  expect(patients).toMatchObject([
    { id: 'A:1', email: 'anna@new.lu', lastVisit: '2026-01-01', copies: [{ doctor: 'B' }, { doctor: 'A' }] },
    { id: 'A:5', copies: [{ id: 5 }, { id: 6 }] },
    { id: 'B:3', fullName: 'Muster Luc' },
    { id: 'A:7', copies: [{ id: 7 }] },
    { id: 'B:8', copies: [{ id: 8 }] },
  ]);
});
