/*
 * Checks that the stored text of an invoice and its lines convert into each other without loss of
 * what was entered, and that shares of the CNS and the patient add up. The writers' output goes
 * straight into `readInvoiceData`, so a field dropped on either side shows up. Further tests feed
 * the reader foreign or broken text, and `mergeSimulation` answers that don't match the charged
 * prices.
 */
import { expect, test } from 'vitest';
import { blankCodeLine, totalOf } from '../act-line.ts';
import { mergeSimulation, type PidSimulationLine, type PidTotalResult } from '../direct-payment.ts';
import { directPaymentShares } from '../payments.ts';
import { readInvoiceData, writeClassicData, writeDirectPaymentData } from './invoice-data.ts';

const accident = { incidentDate: '2026-03-05', incidentNumber: 'U123456789' };
const totalResult: PidTotalResult = {
  identifiantReponseSimulation: 'r1',
  idMemoireHonoraire: 'm1',
  matricule: '1985071212345',
  totalParticipationPersonelle: '0.00',
  totalPartStatutaire: '0.00',
  anomalies: [],
  dateEtablissementMemoireHonoraire: '2026-03-05',
};
const line = (uuid: string, tarif: string) => ({
  ...blankCodeLine('2'),
  uuid,
  code: `C${uuid}`,
  desc: 'Consultation',
  tarif,
  suffixes: ['E', '', '', ''],
  dateOfService: '2026-03-05',
});
/**
 * `identifiantPrestation` must equal the uuid of an entered line, as answers and lines are paired
 * by it.
 */
const answer = (uuid: string, byCns: string, byPatient: string, opposable: string): PidSimulationLine => ({
  identifiantPrestation: uuid,
  nombreActeRembourse: '1',
  partStatutaire: byCns,
  participationPersonelle: byPatient,
  montantOpposable: opposable,
  anomalies: [],
});

test('every kind of invoice is read back as the lines that it was written from', () => {
  const entered = [line('1', '50,00'), line('2', '12.5')];
  const simulation = {
    total: totalResult,
    lines: [answer('1', '44.00', '6.00', '50.00'), answer('2', '0', '12.5', '0')],
  };
  // The uuid is left out because the writers don't store it, and prices come back with a comma and
  // two decimals: '12.5' as '12,50'.
  const expected = entered.map(({ uuid, ...rest }) => ({ ...rest, tarif: uuid === '1' ? '50,00' : '12,50' }));

  // The blank line at the end is dropped on writing; otherwise the lengths would differ and the
  // match fail.
  const classic = readInvoiceData(writeClassicData([...entered, blankCodeLine('1')]));
  expect(classic?.lines).toMatchObject(expected);
  expect(readInvoiceData(writeClassicData(entered, accident))).toMatchObject({ lines: expected, accident });
  // This format stores no price, so the reader adds the shares up: 44.00 + 6.00 gives '50,00'.
  const paidDirectly = readInvoiceData(writeDirectPaymentData(entered, simulation));
  expect(paidDirectly).toMatchObject({ lines: expected, totalResult });
  expect(totalOf(paidDirectly!.lines)).toBe(6250);
  expect(readInvoiceData('[{"code":"","desc":"Frais de rappel","tarif":"5"}]')?.lines).toMatchObject([
    { code: '', desc: 'Frais de rappel', tarif: '5,00', number: '1', suffixes: ['', '', '', ''] },
  ]);
});

test('lines of other origin are understood, and what is no invoice is told apart from an empty one', () => {
  // Only the first entry survives: `{}` is an unfilled line, and null and "C1" aren't objects.
  const stored = '[{"Code":"c1","quantity":3,"price":7.5,"suffixes":[null,"E"],"dent":11},{},null,"C1"]';
  const [first, ...others] = readInvoiceData(stored)!.lines;
  expect(first).toMatchObject({
    code: 'c1',
    number: '3',
    tarif: '7,50',
    suffixes: ['', 'E', '', ''],
    dent: '11',
  });
  expect(first!.uuid).toMatch(/^[\da-f-]{36}$/);
  expect(others).toEqual([]);
  expect(readInvoiceData('[]')).toEqual({ lines: [] });
  // Valid JSON that is neither a list nor an object counts as unreadable too.
  for (const text of ['', null, 'null', '"C1"', '[{"code":']) expect(readInvoiceData(text)).toBeUndefined();
});

test('the patient pays what the CNS leaves, and both together pay what the doctor charges', () => {
  // A price above the CNS's raises the patient's share by the difference, 10.00 + (50.00 − 40.00)
  // = 20.00, while a lower one changes nothing. An answer without an entered line stays as it is,
  // and a line not sent to the CNS falls wholly to the patient.
  const { lines, total } = mergeSimulation(
    {
      total: totalResult,
      lines: [
        answer('dearer', '30.00', '10.00', '40.00'),
        answer('unknown', '0.00', '0', '0.00'),
        answer('cheaper', '30.00', '10.00', '40.00'),
        answer('foreign', '8.80', '1.20', '10.00'),
      ],
    },
    [line('dearer', '50,00'), line('unknown', '20,00'), line('cheaper', '35,00')],
    [line('own', '12,5')],
  );
  expect(
    lines.map((each) => [each.montantOpposable, each.partStatutaire, each.participationPersonelle]),
  ).toEqual([
    ['50.00', '30.00', '20.00'],
    ['20.00', '0.00', '20.00'],
    ['40.00', '30.00', '10.00'],
    ['10.00', '8.80', '1.20'],
    ['12.50', '0.00', '12.50'],
  ]);
  expect(directPaymentShares(total)).toEqual({ cnsAmount: 6880, patientAmount: 6370, totalAmount: 13250 });
});
