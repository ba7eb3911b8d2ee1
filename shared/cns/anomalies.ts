import type { CnsAnomaly } from '../billing/direct-payment.ts';

type Data = Record<string, unknown>;

/** The errors and anomalies of any answer of the CNS, as texts, each once. */
export function cnsAnswerErrorTexts(answer: unknown): string[] {
  if (!isData(answer)) return [];
  const inner = asData(answer.data);
  const messages = [answer, inner, asData(inner.data)]
    .flatMap(({ message, error }) => [message, error])
    .map((text) => (typeof text === 'string' ? text.trim() : ''));
  const holders = [answer.depotRetour, answer.utaretour, answer, ...Object.values(answer)];
  const anomalies = holders.flatMap((holder) => anomaliesIn(asData(holder).anomalies)).map(anomalyText);
  return [...new Set([...messages, ...anomalies].filter(Boolean))];
}

export function anomalyText(anomaly: unknown): string {
  if (!isData(anomaly)) return '';
  const { type, code, motif } = toAnomaly(anomaly);
  try {
    return [type, code, motif].filter(Boolean).join(' - ') || JSON.stringify(anomaly);
  } catch {
    return '';
  }
}

/** Reads an answer's `anomalies` member: a list, a wrapper around one, or a single anomaly. */
export const readAnomalies = (holder: unknown): CnsAnomaly[] =>
  anomaliesIn(holder).map((anomaly) => toAnomaly(isData(anomaly) ? anomaly : { motif: anomaly }));

function anomaliesIn(holder: unknown): unknown[] {
  if (Array.isArray(holder)) return holder.flatMap((item) => (isData(item) ? anomaliesIn(item) : item || []));
  if (!isData(holder)) return [];
  const wrapper = ['anomalie', 'anomaly', 'items'].find((name) => name in holder);
  if (wrapper) return anomaliesIn(holder[wrapper]);
  return Object.keys(holder).length ? [holder] : [];
}

function toAnomaly(anomaly: Data): CnsAnomaly {
  const first = (...names: string[]) =>
    String(names.map((name) => anomaly[name]).find((value) => value != null) ?? '').trim();
  return {
    type: first('type', 'severite', 'severity', 'kind'),
    code: first('code', 'identifiantAnomalie', 'identifiant', 'id'),
    id: first('id', 'identifiantAnomalie', 'identifiant'),
    motif: first('libelle', 'message', 'motif', 'description'),
  };
}

export const isData = (value: unknown): value is Data =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export const asData = (value: unknown): Data => (isData(value) ? value : {});
