/*
 * Pins down how failed or incomplete CNS answers are judged: the kind of failure, whether the CNS
 * may have acted, and the text shown for it. The cases build `ExchangeError` marks by hand, so no
 * transport runs.
 */
import { expect, test } from 'vitest';
import { cnsAnswerErrorTexts } from '#shared/cns/anomalies.ts';
import { readPayment, readSimulation } from './answers.ts';
import { classifyCnsFailure, ExchangeError, type FailureMarks } from './failure.ts';

/**
 * The prefix `s:` is there to be stripped: `s:INVOICE_REFUSED` must be looked up as
 * `INVOICE_REFUSED`.
 */
const fault = (code: string) => ({
  httpStatus: 500,
  body: `<E><Fault><faultcode>s:${code}</faultcode></Fault></E>`,
});

// An explicit `neverConnected` outweighs the code, so the same time-out gives both results.
// `constructor` guards the lookup against names that every object inherits. The last two rows are
// false because only the stage "cns" can leave an outcome open.
test.each<[Partial<FailureMarks>, string, boolean]>([
  [{ code: 'timeout', neverConnected: false }, 'unavailable', true],
  [{ code: 'timeout', neverConnected: true }, 'unavailable', false],
  [{ code: 'ECONNREFUSED' }, 'unavailable', false],
  [{ code: 'EWHATEVER' }, 'unknown', true],
  [{ httpStatus: 503 }, 'unavailable', true],
  [{ httpStatus: 500, body: 'down' }, 'unavailable', true],
  [fault('Server'), 'unknown', true],
  [fault('constructor'), 'unknown', true],
  [fault('INVOICE_REFUSED'), 'invoice-refused', false],
  [{ httpStatus: 400, body: '{"errorCode":"XML_XSD_VALIDATION"}' }, 'invoice-refused', false],
  [{ stage: 'mysecu', ...fault('PROVIDER_REFUSED') }, 'code-refused', false],
  [{ stage: 'esante', ...fault('PROVIDER_REFUSED') }, 'unknown', false],
  [{ stage: 'esante', httpStatus: 403 }, 'esante-refused', false],
])('%j is %s, outcome unknown: %s', async (marks, kind, outcomeUnknown) => {
  expect(await classifyCnsFailure(new ExchangeError('', { stage: 'cns', ...marks }))).toMatchObject({
    kind,
    outcomeUnknown,
  });
});

// `detail` wins over the general `message`, text is trimmed, and a numeric code becomes text.
test.each([
  ['{"errorCode":"E1","detail":"Trop long","message":"Bad Request"}', 'HTTP 400: E1: Trop long'],
  ['{"data":{"message":" Connecteur occupé "},"message":"Bad Request"}', 'HTTP 400: Connecteur occupé'],
  ['{"errorCode":7,"status":400}', 'HTTP 400: 7'],
])('the eConnector’s %s is told as "%s"', async (body, detail) => {
  const error = new ExchangeError('', { stage: 'cns', httpStatus: 400, body });
  expect((await classifyCnsFailure(error)).detail).toBe(detail);
});

test('an answer that lacks what it must say is not read as success', () => {
  // An amount alone proves no payment: it takes a payment identifier or an anomaly.
  expect(() => readPayment({ montantPaye: '1.00', anomalies: '' })).toThrow();
  // `utaretour` is found despite its case, so what fails is the missing
  // `identifiantReponseSimulation`.
  expect(() => readSimulation({ utaretour: { matricule: '1' } })).toThrow();
});

test('error texts come once each', () => {
  const anomalie = { type: 'Refus', code: 12, motif: 'Non' };
  // The same anomaly comes as a list and nested as a single object, yet yields one text.
  const answer = { error: ' Erreur ', anomalies: [anomalie], depotRetour: { anomalies: { anomalie } } };
  expect(cnsAnswerErrorTexts(answer)).toEqual(['Erreur', 'Refus - 12 - Non']);
});
