/*
 * Collects error texts and anomalies from answers whose shape varies. One recursive reader unwraps
 * lists and wrappers down to single anomalies, and one normaliser maps their differing field names
 * to a fixed form. Both exported ways of reading an answer share them, as texts or as objects.
 */
import type { CnsAnomaly } from '../billing/direct-payment.ts';
import { asObject, isObject } from '../json.ts';

type Data = Record<string, unknown>;

/** The errors and anomalies of any answer of the CNS, as texts, each once. */
export function cnsAnswerErrorTexts(answer: unknown): string[] {
  if (!isObject(answer)) return [];
  const inner = asObject(answer.data);
  const messages = [answer, inner, asObject(inner.data)]
    .flatMap(({ message, error }) => [message, error])
    .map((text) => (typeof text === 'string' ? text.trim() : ''));
  // These places overlap, and the Set below removes the repeats.
  const holders = [answer.depotRetour, answer.utaretour, answer, ...Object.values(answer)];
  const anomalies = holders.flatMap((holder) => anomaliesIn(asObject(holder).anomalies)).map(anomalyText);
  return [...new Set([...messages, ...anomalies].filter(Boolean))];
}

export function anomalyText(anomaly: unknown): string {
  if (!isObject(anomaly)) return '';
  const { type, code, motif } = toAnomaly(anomaly);
  try {
    return [type, code, motif].filter(Boolean).join(' - ') || JSON.stringify(anomaly);
  } catch {
    return '';
  }
}

/** Reads an answer's `anomalies` member: a list, a wrapper around one, or a single anomaly. */
export const readAnomalies = (holder: unknown): CnsAnomaly[] =>
  anomaliesIn(holder).map((anomaly) => toAnomaly(isObject(anomaly) ? anomaly : { motif: anomaly }));

/**
 * Of the wrapper names the first one present is followed: `{ anomalie: { items: [a, b] } }` gives
 * what a and b hold. An object without a wrapper is itself the anomaly; an empty one gives
 * nothing.
 */
function anomaliesIn(holder: unknown): unknown[] {
  if (Array.isArray(holder))
    return holder.flatMap((item) => (isObject(item) ? anomaliesIn(item) : item || []));
  if (!isObject(holder)) return [];
  const wrapper = ['anomalie', 'anomaly', 'items'].find((name) => name in holder);
  if (wrapper) return anomaliesIn(holder[wrapper]);
  return Object.keys(holder).length ? [holder] : [];
}

function toAnomaly(anomaly: Data): CnsAnomaly {
  // Null and undefined are passed over, but an empty string counts as found.
  const first = (...names: string[]) =>
    String(names.map((name) => anomaly[name]).find((value) => value != null) ?? '').trim();
  return {
    type: first('type', 'severite', 'severity', 'kind'),
    code: first('code', 'identifiantAnomalie', 'identifiant', 'id'),
    id: first('id', 'identifiantAnomalie', 'identifiant'),
    motif: first('libelle', 'message', 'motif', 'description'),
  };
}
