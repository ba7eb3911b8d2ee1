/*
 * Reads the two kinds of answer, to a request for a title and to a billing file, into plain
 * records. Each parser first lets readRoot check the outer element, then walks down with small
 * readers that treat one element and several alike. Only a wrong root or XML that can't be parsed
 * stops the reading: missing values become an empty string, null or zero, so a caller has to check
 * the ones it depends on. Nothing is stored or compared with memos here.
 */
import type { InvoiceResult } from '#shared/healthnet/paid-lines.ts';
import type {
  ExtraKind,
  HealthNetAnomaly,
  HealthNetExtras,
  HealthNetReply,
} from '#shared/healthnet/records.ts';
import { asObject } from '#shared/json.ts';
import { parseXml, toData } from '#shared/xml/read.ts';

/**
 * The inner elements of anomalies and of billed results. They are our own: replace them from the CNS's description of
 * the exchange.
 */
const sampleNames = {
  anomaly: 'anomalie',
  anomalyType: 'type',
  anomalyCode: 'code',
  anomalyMotif: 'motif',
  invoiceAnomalies: 'detailsAnomaliesFacture',
  lineAnomalies: 'detailsAnomaliesPrestation',
  paid: 'montantNetPaye',
};

export interface Retaut {
  requestReference: string;
  ordonnanceReference: string;
  reply: HealthNetReply;
}

/** The CNS's answer to a request for a title. */
export function parseRetaut(xml: string): Retaut {
  const root = readRoot(xml, 'fichierRETDIE', 'retautFormat');
  const answer = at(root, 'retourOrganisme');
  const decision = at(answer, 'decisionOrganisme');
  // The reply is not read for how many were requested, so that count is 0 here and has to come
  // from the prescription.
  const lines = all(decision, 'prestation').map((line) => ({
    reference: text(line, 'referencePrestation'),
    code: text(line, 'codeActeAutorise'),
    requested: 0,
    authorized: whole(line, 'nombreAutorise'),
    taux: whole(line, 'tauxPriseEnCharge'),
    accident: text(line, 'reconnaissanceAccident').toLowerCase() === 'true',
    anomalies: anomaliesIn(line, 'detailsAnomaliesPrestation'),
  }));
  // One rate stands for the whole title: the first line's that is above zero. Lines with 0, 88 and
  // 100 give 88, and 0 remains if no line has one. Missing dates become null, but a missing
  // decision or title stays an empty string.
  return {
    requestReference: text(at(root, 'demande'), 'referenceDemande'),
    ordonnanceReference: text(answer, 'referenceOrdonnance'),
    reply: {
      decision: text(decision, 'decision').toUpperCase(),
      titre: text(decision, 'idCNS'),
      entryDate: text(answer, 'dateEntree') || null,
      sentDate: text(answer, 'dateEnvoi') || null,
      decisionDate: text(decision, 'dateEtablissement') || null,
      validFrom: text(decision, 'dateDebutValiditeTitre') || null,
      validTo: text(decision, 'dateFinValiditeTitre') || null,
      taux: lines.find(({ taux }) => taux > 0)?.taux ?? 0,
      anomalies: anomaliesIn(decision, 'detailsAnomaliesDemande'),
      lines,
    },
  };
}

export interface Retfac {
  fileReference: string;
  entryDate: string | null;
  groupAnomalies: HealthNetAnomaly[];
  /** What the reply says of each memo, by its number. */
  results: (InvoiceResult & { number: number })[];
  extras: HealthNetExtras;
}

/** The CNS's answer to a billing file, with what it corrects of earlier ones. */
export function parseRetfac(xml: string): Retfac {
  const root = readRoot(xml, 'retourFacturation', 'retfacFormat');
  const file = at(root, 'fichierFacturation');
  // Reads one kind of extra by its entry in extraElements. Only the first block of that name is
  // looked at, and without one the list is empty.
  const extras = (kind: ExtraKind) => {
    const { block, item, references, amounts } = extraElements[kind];
    // The names are tried in order and the first that has text wins. A paid amount of "0" is text
    // too, so it counts and is not replaced by the amount asked for.
    const first = (entry: Data, names: readonly string[]) =>
      names.map((name) => text(entry, name)).find(Boolean);
    return all(all(root, block)[0] ?? {}, item).map((entry) => ({
      reference: first(entry, references) ?? '',
      net: Number(first(entry, amounts) ?? 0) || 0,
    }));
  };
  // The same invoice element occurs directly in the file, among the reversals and among the
  // additions. Its kind records where it stood, as the element itself isn't read for it.
  const results = (kind: InvoiceResult['kind'], parent: Data) =>
    all(parent, 'facture').map((invoice) => resultOf(invoice, kind));
  // Reversals and additions appear twice on purpose: among the results with their lines and
  // anomalies, and among the extras as reference and net amount. A memo may therefore have several
  // results, in the order result, reversed, added.
  return {
    fileReference: text(file, 'referenceFichierFacturation'),
    entryDate: text(file, 'dateEntreeOrganisme') || null,
    groupAnomalies: anomaliesIn(at(root, 'entete'), 'anomalieGroupeTraitement'),
    results: [
      ...results('result', file),
      ...results('reversed', all(root, 'stornos')[0] ?? {}),
      ...results('added', all(root, 'ajouts')[0] ?? {}),
    ],
    extras: {
      ajouts: extras('ajouts'),
      stornos: extras('stornos'),
      acomptes: extras('acomptes'),
      recouvrements: extras('recouvrements'),
      sentDate: text(at(root, 'entete'), 'dateEnvoi') || null,
    },
  };
}

/**
 * The order of the names is a preference: the practice's own reference before the organisation's,
 * and the amount paid before the amount asked for.
 */
const ofInvoices = {
  item: 'facture',
  references: ['referenceFacture', 'identifiantFactureOrganisme'],
  amounts: ['montantNetPaye', 'montantNetDemande'],
};
/**
 * The keys are the names used in the extras, while block and item are the element names in the
 * XML. Those differ for advances and recoveries, where block and item share one singular name.
 */
const extraElements: Record<
  ExtraKind,
  { block: string; item: string; references: readonly string[]; amounts: readonly string[] }
> = {
  ajouts: { block: 'ajouts', ...ofInvoices },
  stornos: { block: 'stornos', ...ofInvoices },
  acomptes: {
    block: 'acompte',
    item: 'acompte',
    references: ['numeroAcompteOrganisme'],
    amounts: ['montantNet'],
  },
  recouvrements: {
    block: 'recouvrement',
    item: 'recouvrement',
    references: ['numeroRecouvrementOrganisme'],
    amounts: ['montantNet'],
  },
};

/**
 * A missing invoice reference gives the number 0, which the parser passes on as it is. Line
 * references stay text, so they must be compared as text.
 */
const resultOf = (invoice: Data, kind: InvoiceResult['kind']) => ({
  kind,
  number: whole(invoice, 'referenceFacture'),
  paidNet: amount(invoice, sampleNames.paid),
  lines: all(invoice, 'prestation').map((line) => ({
    reference: text(line, 'referencePrestation'),
    paid: amount(line, sampleNames.paid),
    anomalies: anomaliesIn(line, sampleNames.lineAnomalies),
  })),
  anomalies: anomaliesIn(invoice, sampleNames.invoiceAnomalies),
});

/**
 * Both the block and the anomalies in it may be repeated, and all end up in one flat list. Parts
 * without text are left undefined, so an anomaly may carry only a code or only a reason.
 */
function anomaliesIn(parent: Data, name: string): HealthNetAnomaly[] {
  return all(parent, name)
    .flatMap((block) => all(block, sampleNames.anomaly))
    .map((anomaly) => ({
      type: text(anomaly, sampleNames.anomalyType) || undefined,
      code: text(anomaly, sampleNames.anomalyCode) || undefined,
      motif: text(anomaly, sampleNames.anomalyMotif) || undefined,
    }));
}

type Data = Record<string, unknown>;

/** A reply that is still being written, or isn't one, is an error of its own: it is read again at the next run. */
function readRoot(xml: string, name: string, problem: string): Data {
  // The comparison uses the local name, so a namespace prefix on the root makes no difference.
  const root = parseXml(xml);
  if (root.localName !== name) throw new Error(`healthnet:${problem}`);
  return asObject(toData(root));
}

const at = (parent: Data, name: string): Data => asObject(all(parent, name)[0]);
/** A single element is a list of one. */
const all = (parent: Data, name: string): Data[] =>
  [parent[name] ?? []].flat().map((each) => (typeof each === 'string' ? { '': each } : asObject(each)));
/**
 * Of a repeated element only the first counts. Anything that is not plain text, such as an element
 * with children, reads as empty.
 */
const text = (parent: Data, name: string): string => {
  const value = [parent[name]].flat()[0];
  return typeof value === 'string' ? value : '';
};
/**
 * For counts and rates, which can't be negative here: "2.7" gives 2, while "-3", "abc" and a
 * missing element give 0.
 */
const whole = (parent: Data, name: string): number =>
  Math.max(0, Math.trunc(Number(text(parent, name)) || 0));
/**
 * Accepts a decimal comma, so "12,50" gives 12.5. Unlike whole, it keeps a minus sign; text that
 * is no number gives 0.
 */
const amount = (parent: Data, name: string): number => Number(text(parent, name).replace(',', '.')) || 0;
