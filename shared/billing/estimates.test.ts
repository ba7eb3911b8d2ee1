/*
 * Bills parts of planned estimates and checks which acts `unbilledActs` leaves waiting. `lines`
 * and `named` turn short texts into act lines, the first at one fixed unit price, the second with
 * a label and price of their own, and `shortly` turns a result back into text. Each source of
 * billed acts has its own table, because each is matched by other comparisons: the same pair may
 * settle in one and wait in another.
 */
import { expect, test } from 'vitest';
import { joined } from '../documents/people.ts';
import { euros, times } from '../money.ts';
import { blankCodeLine, type CnsCodeLine, quantityOf } from './act-line.ts';
import { unbilledActs } from './estimates.ts';

/** "3 DS1 16 O" is an act at 50 € each: how many, its code or else its label, the tooth and the face. */
const lines = (text: string) =>
  text.split(', ').map((act) => {
    // An empty text has no name and would throw below, so the tables in which nothing may be left
    // compare by `shortly` instead.
    const [number, name, dent = '', face = ''] = act.split(' ') as [string, string, string?, string?];
    const what = name.startsWith('DS') ? { code: name } : { desc: name };
    // `tarif` is the price of the whole line: "2,3 DS1" costs 115,00 €, and once one is billed,
    // 1,3 are left at 65,00 €.
    return {
      ...blankCodeLine(number),
      ...what,
      dent,
      face,
      tarif: euros(times(5000, quantityOf({ number }))),
    };
  });

const shortly = (acts: readonly CnsCodeLine[]) =>
  acts.map(({ number, code, desc, dent, face }) => joined(' ', number, code || desc, dent, face)).join(', ');

// Each comparison goes over all pairs before a looser one starts. So the act on 16 M is settled
// though it stands last, before the one on 16 O could match by its tooth alone.
test.each([
  ['1 DS1, 1 DS2 16', '1 DS1 26', '1 DS2 16'],
  ['3 DS1', '1 DS1', '2 DS1'],
  ['2,3 DS1', '1 DS1', '1,3 DS1'],
  ['1 Gouttière, 1 Implant', '1 Implant', '1 Gouttière'],
  ['1 DS1, 1 DS1 16 O, 1 DS1 16 M', '1 DS1 16 M', '1 DS1, 1 DS1 16 O'],
  ['1 DS1 16 O, 1 DS1 26', '1 DS1 16 M', '1 DS1 26'],
  // An act that was added on another tooth leaves the planned one.
  ['1 DS1 16', '1 DS1 26', '1 DS1 16'],
])('of %s, once %s is billed, %s waits', (planned, billed, waiting) => {
  // Whole lines are compared, so the remaining price counts too, but not the `uuid`.
  const told = unbilledActs(lines(planned), { fromIt: lines(billed) }).map((line) => ({ ...line, uuid: '' }));
  expect(told).toEqual(lines(waiting).map((line) => ({ ...line, uuid: '' })));
});

// On the same tooth, neither face nor price matters. Without a tooth, the price of one must agree
// within a cent, so 70 € against 50 € leaves the act waiting.
test.each([
  ['1 DS1 16 O', '1 DS1 16 O', ''],
  ['1 DS1 16 O', '2 DS1 16 M at 70', ''],
  ['2 DS1, 1 DS2', '1 DS1', '1 DS1, 1 DS2'],
  ['1 Blanchiment', '1 Blanchiment', ''],
  ['1 DS1', '1 DS1 at 70', '1 DS1'],
  ['1 DS1 16', '1 DS1 26', '1 DS1 16'],
  ['1 DS1 16', '1 DS1', '1 DS1 16'],
  ['1 DS1', '1 DS1 16', '1 DS1'],
])('of %s, once %s was typed on another invoice, %s waits', (planned, typed, waiting) => {
  const [acts, price] = typed.split(' at ') as [string, string?];
  const bill = lines(acts).map((line) => ({ ...line, tarif: price ?? line.tarif }));
  expect(shortly(unbilledActs(lines(planned), { typed: bill }))).toBe(waiting);
});

// When a second denture was added, one of the two billed is settled with the other estimate's own
// plan. The one left over, at 50 €, then settles the act of this estimate.
test.each([
  ['a variant’s crown', '1 DS1 36, 1 DS2', '1 DS1 36, 1 DS3', '1 DS1 36, 1 DS3', '1 DS2'],
  ['at another price', '1 DS1 36', '1 DS1 36', '1 DS1 36 at 70', ''],
  ['one of two dentures', '1 DS1', '1 DS1', '1 DS1', '1 DS1'],
  ['a denture under another label', '1 Prothèse', '1 Prothèse', '1 Prothèses', '1 Prothèse'],
  ['a denture that was added to a crown', '1 DS1', '1 DS2 36', '1 DS2 36, 1 DS1', ''],
  ['a second denture that was added', '1 DS1', '1 DS1', '2 DS1', ''],
  ['another denture that was added', '1 DS1', '1 DS2', '1 DS2, 1 DS1 at 70', '1 DS1'],
  ['a filling on another face', '1 DS1 16 O', '1 DS1 16 M', '1 DS1 16 M', '1 DS1 16 O'],
  ['a filling on another tooth', '1 DS1 16', '1 DS1 26', '1 DS1 26', '1 DS1 16'],
  ['one of two posts', '2 DS1 16', '1 DS1 16', '1 DS1 16', '1 DS1 16'],
])('%s: of %s, once another estimate of %s has billed %s, %s waits', (_, acts, planned, billed, waiting) => {
  const [bill, price] = billed.split(' at ') as [string, string?];
  const last = lines(bill).length - 1;
  // Only the last act takes the price after "at": in "1 DS2, 1 DS1 at 70", DS2 stays at 50 €.
  const priced = lines(bill).map((line, at) => (price && at === last ? { ...line, tarif: price } : line));
  const fromOthers = [{ lines: priced, planned: lines(planned) }];
  expect(shortly(unbilledActs(lines(acts), { fromOthers }))).toBe(waiting);
});

/**
 * "3 Facette en céramique 11 1000 €" are three acts without a code on tooth 11, at 1000 € together. "PROV: Provisoire"
 * has a code.
 */
const named = (text: string) =>
  text.split(', ').map((act) => {
    // The label takes as little as it can, so two digits before the price become the tooth.
    const [, number, code = '', desc, dent = '', tarif] =
      /^(\d) (?:(\w+): )?(.+?)(?: (\d\d))? ([\d.]+) €$/.exec(act)!;
    return { ...blankCodeLine(number), code, desc: desc!, dent, tarif: tarif! };
  });

// Prices are for whole lines: 1000 € for three and 666.67 € for two differ by less than a cent
// apiece, so two are settled.
test.each([
  ['3 Facette 1500 €, 1 Gouttière 500 €', '1 Facette céramique 11 500 €', '2 Facette, 1 Gouttière'],
  ['3 Facette 1000 €', '2 Facettes en céramique 666.67 €', '1 Facette'],
  ['3 Facettes 1500 €', '1 Facette 11 500 €', '2 Facettes'],
  ['2 Prothese totale 1800 €', '1 Prothèse totale en résine 900 €', '1 Prothese totale'],
  ['1 Prothèse haut 900 €, 1 Prothèse bas 900 €', '1 Prothèse partielle bas 900 €', '1 Prothèse haut'],
  ['1 Gouttière 250 €, 1 Blanchiment 250 €', '1 Blanchiment complet 250 €', '1 Gouttière'],
  ['1 Blanchiment 250 €, 1 Gouttière 250 €', '1 Blanchiment complet 250 €', '1 Gouttière'],
  ['1 Couronne céramique 800 €, 1 Facette 800 €', '1 Couronne zircone 800 €', '1 Facette'],
  [
    '1 Prothèse supérieure 900 €, 1 Prothèse inférieure 900 €',
    '1 Prothèse partielle inférieure 900 €',
    '1 Prothèse supérieure',
  ],
  ['1 Facette 800 €, 1 Facette 16 800 €', '1 Facette céramique 16 800 €', '1 Facette'],
  ['1 Couronne 800 €', '1 Couronne provisoire 100 €', '1 Couronne'],
  ['1 Implant 16 900 €', '1 Implant en titane 26 900 €', '1 Implant'],
  ['1 Gouttière 250 €', '1 Contrôle 250 €', '1 Gouttière'],
  ['1 Provisorium 120 €, 1 Gouttière 120 €', '1 PROV: Provisorium 120 €', '1 Gouttière'],
  ['1 Provisorium 120 €', '1 PROV: Provisorium 80 €', '1 Provisorium'],
  ['1 Prothèse provisoire 120 €', '1 DB10: Prothèse 120 €', '1 Prothèse provisoire'],
  // "LA" also stands in "BLANCHIMENT".
  ['1 La gouttière 250 €', '1 Blanchiment 250 €', '1 La gouttière'],
])('of %s, once %s is billed under a changed label or with a code, %s waits', (planned, billed, waiting) => {
  const left = unbilledActs(named(planned), { fromIt: named(billed) });
  expect(left.map(({ number, desc }) => `${number} ${desc}`).join(', ')).toBe(waiting);
});
