import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { demoAccess } from '#shared/demo-access.ts';
import { aiProvider } from './ai/models.ts';
import { taskMind } from './ai/task-mind.ts';
import { serverCertificate } from './cns/certificates.ts';
import { directPayments, paymentModels } from './cns/direct-payments.ts';
import { depositedDocuments, documentModels } from './cns/documents.ts';
import { startEconnectorStandIns } from './cns/econnector.ts';
import { startSoapStandIns } from './cns/soap.ts';
import { officialDistances } from './distances.ts';
import { hasSoftwareCards, softwareCards } from './esante/card.ts';
import { SharedRecord } from './esante/shared-record.ts';
import { esanteDirectory } from './esante-directory.ts';
import { esanteSite } from './esante-site.ts';
import { type Handler, startStandIn } from './harness.ts';
import { startDemoHealthNet } from './healthnet/demo.ts';
import { errorService, fileHost, makerSite } from './maker.ts';
import { mapService } from './map.ts';
import { Messaging } from './messaging.ts';
import { Backend, onlineBackend, type RegisteredDoctor } from './online/backend.ts';
import { bringChats } from './online/demo-chat.ts';
import { bringBookingRequests, keyPair } from './online/demo-request.ts';
import { Relay } from './online/relay.ts';
import { onlineStorage } from './online/storage.ts';
import { remoteBackup } from './remote-backup.ts';
import { demoVisit } from './speech/demo-visit.ts';
import { SpeechService, scriptedEar } from './speech/speech-service.ts';
import { visitMind } from './speech/visit-mind.ts';
import { SupportRelay } from './support/relay.ts';
import { startTurnServer } from './turn.ts';
import { monographs, prescriptionCheck } from './vidal.ts';

/** Sample data: these people don't exist. */
const doctors = [
  { n: 'Livia', s: 'Exemple', sp: ['Cardiologie'], h_num: '3', p: '1111', c: 'Luxembourg' },
  { n: 'Tom', s: 'Beispill', sp: ['Pédiatrie'], h_num: '14', p: '4000', c: 'Esch-sur-Alzette' },
  { n: 'Nora', s: 'Muster', sp: ['Dermatologie'], h_num: '27', p: '9000', c: 'Ettelbruck' },
].map((doctor, index) => ({ id: index + 1, t: 'Dr', st: 'rue de la Démonstration', ...doctor }));

const cns = { ...directPayments(), ...depositedDocuments({ forgets: true }) };

const { account, name, surname, birthDate } = demoAccess.appPatient;

const backend = new Backend({
  accounts: [{ id: account, firstName: name, lastName: surname, birthDate, ...keyPair() }],
  // All of the demo's practitioners: their agendas can only go online together.
  doctors: Object.entries({
    99000001: 'Dr Kestra Dolvan',
    99000002: 'Dr Joris Vantell',
    99000003: 'Mme Mila Ferrand',
  }).map(([code, name]) => ({
    id: demoAccess.onlineDoctorId(code),
    name,
    activationCode: demoAccess.activationCode,
  })),
  signatureCode: demoAccess.signatureCode,
  hasHistory: true,
  notifyPatient: ({ firstName, lastName }, message) =>
    console.log(`[demo patient app of ${firstName} ${lastName}] ${message}`),
  // A mail without a code falls back to an empty string, or the console would show "undefined"
  // after the subject.
  sendMail: ({ to, subject, code = '' }) => console.log(`[demo mail to ${to}] ${subject} ${code}`),
});

/** What the language models say is made up from what they are given. */
const models = { key: demoAccess.aiKey, minds: [visitMind, taskMind] };

/** The stand-ins of the demo, by the variable that holds their service's address. */
const standIns: Record<string, Handler> = {
  // No indexes: they would be copied to every doctor of the data folder, real ones included.
  VUZO_FILE_HOST: fileHost({ 'doctors.json': doctors, 'cnsIndexes.json': [] }),
  VUZO_DSP: new SharedRecord(
    demoAccess.sharedRecords.map(({ surname, name, birthDate, title, matricule }) => ({
      ...{ surname, firstName: name, matricule },
      birthDate: birthDate.replaceAll('-', ''),
      sex: title === 'Madame' ? 'F' : 'M',
    })),
  ).handler,
  VUZO_ESANTE_DIRECTORY: esanteDirectory(
    doctors.map((doctor) => ({ ...doctor, healthId: `990000${doctor.id}` })),
  ),
  VUZO_ESANTE_SITE: esanteSite({ accounts: { [demoAccess.esante.username]: demoAccess.esante.password } })
    .handler,
  VUZO_VIDAL_MONOGRAPHS: monographs,
  VUZO_BACKUP_SERVICE: remoteBackup(),
  VUZO_DISTANCES: officialDistances,
  VUZO_GEOCODER: mapService,
  VUZO_MAP_TILES: mapService,
  VUZO_MAKER_SITE: makerSite(),
  VUZO_ONLINE_BACKEND: onlineBackend(backend),
  VUZO_ONLINE_RELAY: new Relay(backend).handler,
  VUZO_ONLINE_STORAGE: onlineStorage,
  VUZO_ERROR_SERVICE: errorService,
  VUZO_OPENAI: aiProvider('openai', models),
  VUZO_ANTHROPIC: aiProvider('anthropic', models),
  VUZO_GOOGLE_AI: aiProvider('google', models),
  VUZO_MISTRAL: aiProvider('mistral', models),
};

/**
 * For `npm start -- --demo`: starts a stand-in for each service that has no address, and returns the variables to set.
 * The online agenda is kept in a file, because the demo practice outlives this process.
 */
export async function startDemoStandIns(agendaFile: string): Promise<Record<string, string>> {
  // Sample requests and chats go in first; keepAgenda then adds the saved rows behind whatever the
  // agenda tables already hold.
  bringBookingRequests(backend);
  bringChats(backend, backend.accounts[0]!);
  keepAgenda(agendaFile);
  const settings: Record<string, string> = {};
  for (const [setting, handler] of Object.entries(standIns)) {
    // An empty variable counts as unset. Each entry gets a server of its own, so the geocoder and
    // the map tiles have different addresses although they share a handler. A server that fails to
    // start rejects the whole call.
    if (!process.env[setting]) settings[setting] = (await startStandIn(handler)).address;
  }
  if (!process.env.VUZO_SPEECH) {
    const speech = new SpeechService({ key: demoAccess.aiKey, newEar: scriptedEar(demoVisit) });
    const { address } = await startStandIn(speech.handler);
    settings.VUZO_SPEECH_TOKENS = address;
    settings.VUZO_SPEECH = `${address.replace('http', 'ws')}/v2`;
  }
  if (!process.env.VUZO_SUPPORT_RELAY) Object.assign(settings, await startSupport());
  if (!process.env.VUZO_MYSECU)
    Object.assign(
      settings,
      (await startSoapStandIns({ ...paymentModels(cns), ...documentModels(cns) })).settings,
    );
  if (!process.env.VUZO_VIDAL) {
    // The authority's certificate is split off, since the server needs only the rest; it goes into
    // the settings beside the address, for the client to check the server with.
    const { ca, ...identity } = serverCertificate();
    // The server asks the client for a certificate, but the handshake also completes when none is
    // sent or it can't be verified.
    const check = await startStandIn(prescriptionCheck, {
      ...identity,
      requestCert: true,
      rejectUnauthorized: false,
    });
    Object.assign(settings, { VUZO_VIDAL: check.address, VUZO_VIDAL_CA: ca });
  }
  if (!process.env.VUZO_MESSAGING) {
    const messaging = await startStandIn(new Messaging({}, [1, 2]).handler);
    Object.assign(settings, Messaging.settings(messaging.address));
  }
  // Its folder lies beside the agenda file, as the one for the smart cards does, so a different
  // agenda file in another folder brings a separate set of data.
  if (!process.env.VUZO_HEALTHNET)
    Object.assign(settings, await startDemoHealthNet(join(dirname(agendaFile), 'healthnet-server')));
  // The variable is tested first, so the card tools are looked for only when no library has been
  // chosen. The holder bears the name of the back end's first practitioner.
  if (!process.env.VUZO_CARD_LIBRARY && hasSoftwareCards()) {
    const holder = { firstName: 'Kestra', surname: 'Dolvan', pin: demoAccess.cardPin };
    Object.assign(settings, softwareCards(join(dirname(agendaFile), 'smart-cards'), [holder]));
  }
  if (!process.env.VUZO_ECONNECTOR_SIGN_IN)
    Object.assign(settings, (await startEconnectorStandIns(cns)).settings);
  return settings;
}

/** Without a TURN server on this computer, support can't connect. */
async function startSupport(): Promise<Record<string, string>> {
  // A failed start becomes null and then an empty set of variables, so the rest of the demo still
  // comes up.
  const turn = await startTurnServer().catch(() => null);
  if (!turn) return {};
  process.on('exit', () => void turn.close());
  // The same server shows the console over HTTP and takes guests at "/guest" over a web socket.
  // The relay needs the TURN server's details, hence the order.
  const { address } = await startStandIn(new SupportRelay(turn.iceServers).handler);
  console.log(`[demo support] The operator’s console: ${address}`);
  return { VUZO_SUPPORT_RELAY: `${address.replace('http', 'ws')}/guest` };
}

function keepAgenda(file: string): void {
  // These objects are filled in place, because the back end goes on using the same ones. "lastId"
  // is left out on purpose of this line: a copy would not follow later changes, so it is read and
  // set through the back end.
  const { doctors, accounts, agenda, imported } = backend;
  if (existsSync(file)) {
    const kept = JSON.parse(readFileSync(file, 'utf8'));
    // Saved fields win over those in the code. For a doctor the file doesn't know, find gives
    // undefined, which Object.assign ignores, so he keeps his initial values.
    for (const doctor of doctors)
      Object.assign(
        doctor,
        kept.doctors.find(({ id }: RegisteredDoctor) => id === doctor.id),
      );
    // Goes by the tables of the running back end: one that the file lacks gains no rows, and one
    // that only the file has is dropped.
    for (const [table, rows] of Object.entries(agenda)) rows.push(...(kept.agenda[table] ?? []));
    for (const account of accounts) account.cards = kept.cards?.[account.id];
    Object.assign(imported, kept.imported);
    backend.lastId = kept.lastId;
  }
  // Exit handlers can't wait for asynchronous work, so the folder and the file are written with
  // synchronous calls. Nothing is saved before that moment.
  process.on('exit', () => {
    mkdirSync(dirname(file), { recursive: true });
    // Of the accounts only the cards are saved, keyed by account id as the loading above expects;
    // names and keys come from the code at each start.
    const cards = Object.fromEntries(accounts.map((account) => [account.id, account.cards]));
    writeFileSync(file, JSON.stringify({ doctors, cards, agenda, imported, lastId: backend.lastId }));
  });
}
