import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { unzipSync } from 'fflate';
import { addDays, localDay } from '#shared/dates.ts';
import { cents, euros } from '#shared/money.ts';
import { childrenOf, findText, parseXml, type XmlElement } from '#shared/xml/read.ts';
import { type Content, element, type Xml } from '#shared/xml/write.ts';
import { orderProblem } from './order.ts';

/** One act that a billing file asks for. */
export interface BilledLine {
  /** The memo, and the line within it. */
  invoice: string;
  reference: string;
  matricule: string;
  date: string;
  code: string;
  /** In cents. */
  net: number;
}

interface Options {
  /** What the CNS pays of a line, in cents. The default is all of it. */
  pays?(line: BilledLine): number;
  /** "ACC", "SUS", or another text for a refusal. The default is "ACC". */
  decides?(request: XmlElement): string;
  /** When it answers a memo: in the file's reply, in one of its own at the next turn, or never, since it lost the memo. */
  answers?(memo: string): 'now' | 'later' | 'never';
  /** Why it can't take a billing file at all. */
  refuses?(reference: string): string | false;
  /** Files that were read disappear from the folder. */
  takesAway?: boolean;
}

/** The CNS behind the folder of its file server: it checks each file that is complete, and answers it there. */
export class HealthNetCns {
  /** What is wrong with the files received: unknown names, elements out of order, wrong sums, sessions billed twice. */
  readonly problems: string[] = [];
  /** What was paid for each line in the end, in cents, by its reference. */
  readonly paid = new Map<string, number>();
  readonly billed = new Map<string, BilledLine>();
  /** The numbers of the memos that it has lost. */
  readonly lost = new Set<string>();
  readonly #late = new Map<string, Xml>();
  readonly #seen = new Set<string>();
  #replies = 0;

  constructor(
    readonly folder: string,
    private readonly options: Options = {},
  ) {}

  /** Whether a file arrived as a whole and was read. */
  hasRead = (name: string): boolean => this.#seen.has(name);

  /** Reads what is new. Returns the names of the replies that it wrote. */
  answerAll(): string[] {
    const late = [...this.#late];
    this.#late.clear();
    for (const [name, reply] of late) writeFileSync(join(this.folder, name), String(reply));
    const first = readdirSync(this.folder)
      .sort()
      .flatMap((name) => this.#answer(name) ?? []);
    return [...late.map(([name]) => name), ...first];
  }

  #answer(name: string): string | undefined {
    const parsed = /^F(\d{8})\d{6}_([A-Z]{3})_(DEMAUT|FAC)_\d{2,3}_\d{8}_([\w-]+)\.(ZIP|XML)$/.exec(name);
    if (!parsed) {
      if (!/_RET(AUT|FAC)_/.test(name)) this.problems.push(`unknown name ${name}`);
      return;
    }
    const [, biller = '', cadre = '', type, reference = ''] = parsed;
    const bytes = readFileSync(join(this.folder, name));
    if (this.#seen.has(name) || !isComplete(bytes)) return;
    this.#seen.add(name);
    const answer = `F${biller}${localDay().slice(0, 4)}01_${cadre}_RET${type === 'FAC' ? 'FAC' : 'AUT'}_01_${localDay().replaceAll('-', '')}_${reference}.XML`;
    const isAnswered = existsSync(join(this.folder, answer));
    const reply =
      type === 'FAC' ? this.#billing(bytes.toString(), isAnswered, answer) : this.#title(name, bytes);
    if (this.options.takesAway) rmSync(join(this.folder, name));
    if (isAnswered) return;
    writeFileSync(join(this.folder, answer), String(reply));
    this.#replies++;
    return answer;
  }

  #title(name: string, zip: Uint8Array): Xml {
    const files = unzipSync(zip);
    const [xml = '', scan = ''] = Object.keys(files);
    if (xml !== name.replace(/ZIP$/, 'XML') || scan !== name.replace(/ZIP$/, 'PDF')) {
      this.problems.push(`${name} holds ${Object.keys(files)}`);
    }
    const request = parseXml(Buffer.from(files[xml]!).toString());
    this.#checkOrder(request);
    const decision = this.options.decides?.(request) ?? 'ACC';
    const isAccepted = decision === 'ACC';
    const day = localDay();
    const acts = childrenOf(request, 'ordonnance').flatMap((each) => childrenOf(each, 'prestation'));
    return element('fichierRETDIE', [
      element('demande', element('referenceDemande', findText(request, 'referenceDemande'))),
      element('retourOrganisme', [
        element('referenceOrdonnance', findText(request, 'referenceOrdonnance')),
        element('dateEntree', day),
        element('dateEnvoi', day),
        element('decisionOrganisme', [
          element('decision', decision),
          isAccepted && [
            element('idCNS', `DIE${day.replaceAll('-', '')}${String(1000 + this.#replies)}`),
            element('dateDebutValiditeTitre', findText(request, 'dateEtablissement')),
            element('dateFinValiditeTitre', addDays(day, 365)),
          ],
          element('dateEtablissement', day),
          !isAccepted &&
            element('detailsAnomaliesDemande', anomaly('refus', 'CDA1', 'Exemple : motif de la décision')),
          acts.map((act) =>
            element('prestation', [
              element('referencePrestation', findText(act, 'referencePrestation')),
              element('codeActeAutorise', findText(act, 'codeActe')),
              element('nombreAutorise', isAccepted ? findText(act, 'nombre') : 0),
              element('tauxPriseEnCharge', isAccepted ? 88 : 0),
              element('reconnaissanceAccident', childrenOf(request, 'accident').length > 0),
            ]),
          ),
        ]),
      ]),
    ]);
  }

  #billing(xml: string, isAnswered: boolean, answer: string): Xml {
    const fac = parseXml(xml);
    this.#checkOrder(fac);
    const invoices = childrenOf(fac, 'facture');
    const sum = (parents: readonly XmlElement[], name: string) =>
      parents.reduce((total, parent) => total + cents(findText(parent, name)), 0);
    const lines = invoices.flatMap((invoice) => childrenOf(invoice, 'prestation'));
    const total = childrenOf(fac, 'entete').flatMap((head) => childrenOf(head, 'demandeDecompte'));
    if (sum(total, 'montantNet') !== sum(lines, 'montantNet')) this.problems.push('the totals differ');
    const reference = findText(fac, 'referenceFichierFacturation') ?? '';
    const reply = (answers: Content, refusal?: Content) =>
      element('retourFacturation', [
        element('entete', [element('dateEnvoi', localDay()), refusal]),
        element('fichierFacturation', [
          element('referenceFichierFacturation', reference),
          element('dateEntreeOrganisme', localDay()),
          answers,
        ]),
      ]);
    const refusal = !isAnswered && this.options.refuses?.(reference);
    if (refusal) return reply([], element('anomalieGroupeTraitement', anomaly('refus', 'CDG1', refusal)));
    const [now, later]: [Xml[], Xml[]] = [[], []];
    for (const invoice of invoices) {
      const number = findText(invoice, 'referenceFacture') ?? '';
      const when = this.options.answers?.(number) ?? 'now';
      this.lost.delete(number);
      if (when === 'never') this.lost.add(number);
      else (when === 'now' ? now : later).push(this.#invoice(reference, invoice, isAnswered));
    }
    if (later.length) this.#late.set(answer.replace('.XML', '-2.XML'), reply(later));
    return reply(now);
  }

  #invoice(file: string, invoice: XmlElement, isAnswered: boolean): Xml {
    const number = findText(invoice, 'referenceFacture') ?? '';
    const answers = childrenOf(invoice, 'prestation').map((line) => {
      const billed: BilledLine = {
        invoice: number,
        reference: findText(line, 'referencePrestation') ?? '',
        matricule: findText(invoice, 'identifiantPersonneProtegee') ?? '',
        date: findText(line, 'dateDebut') ?? '',
        code: findText(line, 'codeTarif') ?? '',
        net: cents(findText(line, 'montantNet')),
      };
      const session = `${billed.matricule} ${billed.date}`;
      const earlier = this.billed.get(session);
      // What is billed again names the unpaid rest, so it isn't the whole session.
      const isTwice = !!earlier && (this.paid.get(earlier.reference) ?? 0) + billed.net > earlier.net;
      if (isTwice && !isAnswered) this.problems.push(`${file} bills ${session} again`);
      this.billed.set(session, billed);
      const paid = isTwice ? 0 : (this.options.pays?.(billed) ?? billed.net);
      this.paid.set(billed.reference, paid);
      return element('prestation', [
        element('referencePrestation', billed.reference),
        element('montantNetPaye', euros(paid, '.')),
        paid < billed.net &&
          element(
            'detailsAnomaliesPrestation',
            anomaly('refus', 'CDF1', 'Exemple : acte non pris en charge'),
          ),
      ]);
    });
    return element('facture', [element('referenceFacture', number), answers]);
  }

  #checkOrder(root: XmlElement): void {
    const problem = orderProblem(root);
    if (problem) this.problems.push(problem);
  }
}

const anomaly = (type: string, code: string, motif: string): Content =>
  element('anomalie', [element('type', type), element('code', code), element('motif', motif)]);

/** A file that is still being sent has no end yet. */
const isComplete = (bytes: Buffer): boolean => {
  if (bytes.subarray(0, 2).toString() !== 'PK')
    return bytes.subarray(-60).toString().trimEnd().endsWith('</decompteFacturation>');
  return bytes.includes('PK\x05\x06', 0, 'latin1');
};
