import { randomBytes } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { demoAccess } from '#shared/demo-access.ts';
import { softwareCards } from '#stand-ins/esante/card.ts';
import { SharedRecord } from '#stand-ins/esante/shared-record.ts';
import { type StandIn, startStandIn } from '#stand-ins/harness.ts';
import { compare, timed } from '../../tools/compare.ts';
import { dispatch } from '../app/dispatch.ts';
import { addDoctor, openInstallation } from '../app/testing.ts';
import { callService } from '../network/services.ts';

const MEGABYTES = 10;

/** A PDF of 10 MB into the record and back, against the same messages without what we do around them. */
export async function bench() {
  const { close } = openInstallation();
  const person = { matricule: '1962110754321', surname: 'Thill', firstName: 'Jos', birthDate: '19621107' };
  const record = new SharedRecord([{ ...person, sex: 'M' }]);
  const standIn = await startStandIn(record.handler);
  const holder = { firstName: 'Anna', surname: 'Weber', pin: demoAccess.cardPin };
  const cards = softwareCards(mkdtempSync(join(tmpdir(), 'bench-cards-')), [holder]);
  Object.assign(process.env, cards, { VUZO_DSP: standIn.address });
  try {
    const { doctor, db, ask } = addDoctor();
    // The names must fit the card's holder, or cardSigner refuses the card; without a health id no
    // author can be built.
    db.run`UPDATE doctors SET name = 'Anna', surname = 'Weber', health_id = '9900000001'`;
    await ask('enter-esante-pin', { pin: holder.pin });
    const search = { matricule: person.matricule, lastname: '', firstname: '', birthDate: '' };
    const [found] = await ask('find-shared-patients', search);
    const { match: _, ...patient } = found!;
    // The header takes 9 bytes, and 10 * 2 ** 20 = 10,485,760 random ones follow.
    const pdf = Buffer.concat([Buffer.from('%PDF-1.4\n'), randomBytes(MEGABYTES * 2 ** 20)]);

    let turn = 0;
    const up = async () => {
      const input = { patient, metadata: { documentTitle: 'Lettre' }, subject: `letter ${++turn}` };
      const caller = { window: 'test', address: null, doctor, password: null };
      // Overwrites bytes 10 to 13, behind the header, so that each turn sends a different file as
      // well as a different subject.
      pdf.writeUInt32LE(turn, 10);
      await dispatch('send-shared-pdf', input, { ...caller, transfer: { upload: Readable.from([pdf]) } });
    };
    const down = async () => {
      const { uniqueId: documentUniqueId } = record.documents.at(-1)!;
      await ask('read-shared-document', { dspId: patient.dspId, documentUniqueId });
    };
    // The upload has to come first: the download asks for the last document in the record.
    await up();
    await down();
    const upload = requestTo(standIn, 'multipart/related');
    const retrieval = requestTo(standIn, 'application/soap+xml');
    return [
      await compare(
        'esante-upload',
        () => timed(up),
        () => timed(() => replay(upload, record)),
        9,
      ),
      await compare(
        'esante-download',
        () => timed(down),
        () => timed(() => replay(retrieval, record)),
        9,
      ),
    ];
  } finally {
    await standIn.close();
    await close();
  }
}

const requestTo = ({ requests }: StandIn, type: string) =>
  requests.findLast(
    ({ url, headers }) => url.pathname === '/dsp-xdsrep' && headers['content-type']?.startsWith(type),
  )!;

/**
 * Sends a recorded request again through callService, without the work that dispatch and the
 * operation do.
 */
async function replay({ url, headers, body }: ReturnType<typeof requestTo>, record: SharedRecord) {
  // The registry stores no unique id twice.
  const isUpload = headers['content-type']!.startsWith('multipart');
  // An upload empties the record and keeps the old documents aside; a download removes nothing,
  // since it needs the document it asks for.
  const kept = record.documents.splice(0, isUpload ? Infinity : 0);
  const type = headers['content-type']!;
  const { ok } = await callService('dsp', {
    path: url.href,
    body,
    headers: { 'content-type': type },
    ifLost: 'read',
  });
  if (!ok) throw new Error('the recorded request was refused');
  // Throws out the replayed copy and puts the earlier documents back, so the later download
  // replays still find theirs.
  if (isUpload) record.documents.splice(0, Infinity, ...kept);
}
