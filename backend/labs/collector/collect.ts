import { mkdir, rm } from 'node:fs/promises';
import { basename, dirname, join, relative } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { z } from 'zod';
import { localMoment } from '#shared/dates.ts';
import { isCheckedRealMatricule } from '#shared/patients/matricule.ts';
import { readJson, writeJson } from '../../core/files/files.ts';
import { signatureOf, touchedAt } from '../../core/files/settled-files.ts';
import type { Problem } from '../../core/processes/rounds.ts';
import type { inboxOperations } from '../inbox/inbox-operations.ts';
import type { RegiboxKnownState } from '../inbox/receipts.ts';
import { stemOf } from '../inbox/scope.ts';
import {
  arrivalOf,
  type FoundDelivery,
  filesOf,
  findDeliveries,
  subFoldersOf,
  typeOf,
  watchedFoldersOf,
} from './folders.ts';
import type { RegiboxConfig } from './settings.ts';
import { takeSnapshot } from './snapshot.ts';

export interface Round {
  config: RegiboxConfig;
  doctors: string[];
  /** For the ledgers and the spool file. */
  workFolder: string;
  /** Names this start of the back end. A database may have been restored since another. */
  session: string;
}

export type DeliveryFields = Partial<z.input<(typeof inboxOperations)['save-regibox-delivery']['input']>>;

/** What the collector asks of its back end. A refusal is thrown as an error with its `code`. */
export interface BackEnd {
  knownState(doctor: string): Promise<RegiboxKnownState>;
  deliver(doctor: string, fields: DeliveryFields, spoolPath: string): Promise<unknown>;
}

/** What this computer has handed over for one doctor, by path, so that an unchanged file is read only once. */
interface Ledger {
  session: string;
  entries: Record<string, { signature: string; digests: string }>;
}

const SETTLE_MS = 2000;
const OTHER_HALF_MS = 60_000;
/** Below this, posting a delivery that turns out to be known costs less than reading the known state. */
const MANY = 20;
/** These refusals concern one delivery. After any other, the doctor's remaining deliveries would fail too. */
const ownFaults = ['too_large', 'invalid_input', 'no_delivery', 'file_empty', 'task_moving', 'fault'];

/** One round of the collector: hands every new or changed delivery to the back end. It changes nothing in the folders. */
export async function collect(round: Round, backEnd: BackEnd): Promise<Problem[]> {
  const { config, workFolder } = round;
  const problems: Problem[] = [];
  const note = (path: string, error: unknown) => void problems.push({ path, code: codeOf(error) });
  await mkdir(workFolder, { recursive: true });
  const inMain =
    (config.path && (await subFoldersOf(config.path).catch((error) => note(config.path, error)))) || [];
  for (const doctor of round.doctors.filter((code) => !config.excluded.includes(code))) {
    const folders = watchedFoldersOf(doctor, config, inMain);
    const found = (await Promise.all(folders.map((folder) => findDeliveries(folder, note)))).flat();
    if (found.length)
      await collectDoctor(round, backEnd, doctor, found, note).catch((error) =>
        note(folders[0]!.path, error),
      );
  }
  return problems;
}

async function collectDoctor(
  { workFolder, session }: Round,
  backEnd: BackEnd,
  doctor: string,
  found: FoundDelivery[],
  note: (path: string, error: unknown) => void,
): Promise<void> {
  const ledgerPath = join(workFolder, `${doctor}.json`);
  const ledger = readLedger(ledgerPath);
  const isNew = (delivery: FoundDelivery) =>
    ledger.entries[keyOf(delivery)]?.signature !== signature(delivery);
  const isChecked = ledger.session === session;
  if (isChecked && !found.some(isNew)) return;

  const state = isChecked && found.filter(isNew).length < MANY ? null : await backEnd.knownState(doctor);
  const received = new Set(state?.receipts.flatMap((receipt) => [digestsOf(receipt), sheetOf(receipt)]));
  const entries = Object.fromEntries(
    found.flatMap((delivery) => {
      const entry = ledger.entries[keyOf(delivery)];
      return entry && !isNew(delivery) && (isChecked || received.has(entry.digests))
        ? [[keyOf(delivery), entry]]
        : [];
    }),
  );
  // Oldest first, so that a partial result comes before its final one.
  const due = found
    .filter((delivery) => !entries[keyOf(delivery)])
    .sort((a, b) => writtenAt(a) - writtenAt(b));
  if (due.flatMap(filesOf).some((file) => Date.now() - touchedAt(file) < SETTLE_MS)) await sleep(SETTLE_MS);

  const spoolPath = join(workFolder, 'delivery.part');
  const save = () => writeJson(ledgerPath, { session, entries } satisfies Ledger);
  try {
    for (const [index, delivery] of due.entries()) {
      const key = keyOf(delivery);
      // A long first round may be killed by its time-out. The next one goes on from here.
      if (index % 200 === 199) save();
      if (entries[key]) continue;
      const before = ledger.entries[key];
      if (before && awaitsOtherHalf(delivery, before.signature)) {
        entries[key] = before;
        continue;
      }
      const snapshot = await takeSnapshot(delivery, spoolPath).catch((error) => note(key, error));
      if (!snapshot) continue;
      const digests = digestsOf(snapshot);
      try {
        if (!snapshot.pdf && !snapshot.xml) note(key, { code: 'file_empty' });
        else {
          const isReceived = received.has(
            // Without an XML, the file's name tells for whom it is: one sheet may come for two patients.
            snapshot.xml ? digests : sheetOf({ ...snapshot, stem: stemOf(basename(key)) }),
          );
          if (!isReceived) await backEnd.deliver(doctor, fieldsOf(delivery), spoolPath);
          entries[key] = { signature: signature(delivery), digests };
        }
      } catch (error) {
        note(key, error);
        if (!ownFaults.includes(codeOf(error))) break;
      }
    }
  } finally {
    await rm(spoolPath, { force: true });
    save();
  }
}

/** When a pair's name is used again, one patient's new PDF lies beside another's old XML for a moment. */
function awaitsOtherHalf(delivery: FoundDelivery, signatureBefore: string): boolean {
  const halves = signatureBefore.split(',');
  const [changed, other] = filesOf(delivery).filter(({ stats }) => !halves.includes(signatureOf(stats)));
  return halves.length === 2 && !!changed && !other && Date.now() - touchedAt(changed) < OTHER_HALF_MS;
}

function fieldsOf({ watched, folder, document, xml }: FoundDelivery): DeliveryFields {
  const fileName = document && basename(document.path);
  const [matricule, other] = new Set(fileName?.match(/\d+/g)?.filter(isCheckedRealMatricule));
  return {
    fileName,
    fileType: document && typeOf(document.path),
    fileSize: document?.stats.size,
    pdfFileCreatedAt: document && localMoment(arrivalOf(document)),
    pdfModifiedAt: document?.stats.mtime.toISOString(),
    xmlFileName: xml && basename(xml.path),
    xmlFileSize: xml?.stats.size,
    fileCreatedAt: localMoment(arrivalOf((xml ?? document)!)),
    xmlModifiedAt: xml?.stats.mtime.toISOString(),
    matricule: other ? undefined : matricule,
    contentType: watched.contentType,
    regiboxPath: folder,
    regiboxOrigin: folder,
    // The watched folder's own name is often the doctor's: "Radiologie Weber" says nothing about a delivery.
    namesPath: relative(watched.path, folder),
    rulesPath: relative(dirname(watched.path), folder),
  };
}

/** The ledger is only a cache: without it, the files are read again. */
function readLedger(path: string): Ledger {
  try {
    return { session: '', entries: {}, ...(readJson(path) as Ledger | undefined) };
  } catch {
    return { session: '', entries: {} };
  }
}

const keyOf = (delivery: FoundDelivery) => filesOf(delivery).at(-1)!.path;
const signature = (delivery: FoundDelivery) =>
  filesOf(delivery)
    .map(({ stats }) => signatureOf(stats))
    .join();
const writtenAt = (delivery: FoundDelivery) =>
  Math.max(...filesOf(delivery).map(({ stats }) => stats.mtimeMs));
const digestsOf = ({ pdf, xml }: { pdf: string; xml: string }) => `${pdf}:${xml}`;
const sheetOf = ({ stem, pdf }: { stem: string; pdf: string }) => `${stem}/${pdf}`;
const codeOf = (error: unknown) => (error as { code?: string }).code ?? 'fault';
