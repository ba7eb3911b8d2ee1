/*
 * Defines the calls by which a practice manages its doctors, from adding the first one to storing
 * a signing key. Each operation states who may call it and what input it takes, and its run mostly
 * passes on to the modules for records, keys and the directory. Work on PKCS#12 files and on the
 * CNS activation goes to two workers. The three ways to store a key all end in saveKey, which
 * checks the file before it replaces anything and then announces the change.
 */
import { buffer } from 'node:stream/consumers';
import { z } from 'zod';
import { filled, flag, shortText, text, whole } from '../core/calls/fields.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import {
  getConfigDoctorArveloExternalId,
  getDoctorName,
  getDoctorServerIpAndPort,
  getIsMulti,
  heldDoctors,
  knownDoctors,
} from '../core/data/installation.ts';
import { announce } from '../core/events.ts';
import { type Call, operation, type Route } from '../core/operation.ts';
import { askWorker } from '../core/processes/worker.ts';
import { refuse } from '../core/refusal.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { sendSetupInstructions } from './activation.ts';
import type { activationTasks } from './activation.worker.ts';
import { getDoctorDirectory, searchDoctorDirectory } from './directory.ts';
import {
  createDoctor,
  forgetConfiguredDoctor,
  getDoctorRow,
  removeDoctor,
  setDoctorArchived,
  updateDoctorDetails,
} from './doctors.ts';
import { esantePortal, lookupEsanteDirectoryId } from './health-id.ts';
import { getDoctorKeysAndCert, saveMachineKeys } from './keys.ts';
import type { pkcs12Tasks } from './pkcs12.worker.ts';

/**
 * Only the types of the tasks are imported: loading the worker's module here would run its
 * serveTasks in this process.
 */
const pkcs12 = askWorker<typeof pkcs12Tasks>('doctors-pkcs12');
const activation = askWorker<typeof activationTasks>('doctors-activation');

const field = shortText.nullish();
/**
 * The add operation spreads these fields next to the doctor's code, and the update makes each of
 * them optional. The pattern of healthId accepts an empty or padded value: " 123 " passes, "12a"
 * does not.
 */
const doctorCard = {
  title: filled,
  name: filled,
  surname: filled,
  healthId: z
    .string()
    .regex(/^\s*\d*\s*$/)
    .optional(),
  specialty: whole.or(z.literal('').transform(() => null)).nullish(),
  specialty_text: field,
  address: field,
  numeroRue: field,
  rue: field,
  codePays: field,
  codePostal: field,
  localite: field,
  telephone: field,
  fax: field,
  email: field,
};

/**
 * 5,242,880 bytes, applied to the raw upload and to the length of the JSON list alike. In JSON a
 * byte takes up to four characters ("255,"), so a list at the limit is a body of about 20 MB.
 */
const MAX_KEY_FILE_BYTES = 5 * 1024 * 1024;
/**
 * Unless the caller sends anyHolder, a certificate that names somebody else is refused.
 */
const keyFields = { password: text(), anyHolder: flag.default(false) };

/** The doctors of the installation, their records and their keys. */
export const doctorOperations = {
  /** Only on the computer that will hold the data. The first doctor is added before anybody can sign in. */
  'add-doctor': operation('POST doctors', {
    needs: 'first-start',
    refusals: { invalid_input: [403, { authError: 'permission_denied' }] },
    input: { codePrestataire: filled, ...doctorCard },
    run: ({ codePrestataire, ...card }, { isAtServer, doctorIfAny }) => {
      if (!isAtServer) refuse('permission_denied');
      // With no known doctor, nobody can have signed in yet, so the call passes. From the first
      // doctor on, it must come with one.
      if (!doctorIfAny && knownDoctors().length) refuse('missing_user_password');
      const doctor = DoctorCode.parse(codePrestataire) ?? refuse('invalid_doctor_code');
      // An installation that is not multi stops at one known doctor, even for a caller who is
      // signed in.
      if (!getIsMulti() && knownDoctors().length) refuse('one_doctor_only');
      createDoctor(doctor, card);
    },
  }),
  'get-doctor': operation('GET doctor', {
    needs: 'user',
    reads: 'doctors',
    run: (_, { db }) => getDoctorRow(db),
  }),
  'get-doctors': operation('GET doctors', {
    needs: 'user',
    reads: 'doctors',
    // A doctor without a stored name is listed under his code, so name is never null.
    run: () =>
      knownDoctors().map((doctor) => ({
        codePrestataire: doctor,
        name: getDoctorName(doctor) ?? doctor,
        serverIpAndPort: getDoctorServerIpAndPort(doctor),
        id: getConfigDoctorArveloExternalId(doctor),
      })),
  }),
  'update-doctor': operation('PUT doctors', {
    needs: 'settings.access',
    input: z.object(doctorCard).partial().shape,
    run: (card, call) => updateDoctorDetails(call, card),
  }),
  'update-doctor-health-id': operation('PUT doctors/health-id', {
    needs: 'settings.access',
    input: { healthId: filled.regex(/^\d+$/) },
    // Stricter than the card: at least one digit and no spaces. The update then gets a card with
    // this one field.
    run: ({ healthId }, call) => updateDoctorDetails(call, { healthId }),
  }),
  'archive-doctor': operation('PUT doctors/archived', {
    needs: 'settings.access',
    input: { archived: flag },
    run: ({ archived }, call) => setDoctorArchived(call, archived),
  }),
  'delete-doctor': operation('DELETE doctor', {
    needs: 'settings.access',
    seconds: 600,
    run: (_, { db, doctor }) => removeDoctor({ db, doctor }),
  }),
  'get-cns-activation': operation('GET doctors/cns-activation', {
    needs: 'user',
    reads: ['doctors', 'invoices'],
    // The worker gets the database's file, because an open connection can't be handed over to it.
    run: (_, { db }) => activation.getCnsActivation(db.file),
  }),
  'send-setup-instructions': operation('desktop', {
    needs: 'settings.access',
    input: { email: z.email() },
    run: ({ email }) => sendSetupInstructions(email),
  }),
  /** Searches the national directory of doctors. Null if no directory is configured. */
  'search-doctor-directory': operation('GET json/doctor-directory', {
    needs: 'start-page',
    input: { q: text('') },
    run: ({ q }) => (getDoctorDirectory().length ? searchDoctorDirectory(q) : null),
  }),
  'get-esante-portal': operation('desktop', { needs: 'nothing', run: () => esantePortal() }),
  'fetch-esante-doctor-id': operation('desktop', {
    needs: 'nothing',
    input: { name: text(), surname: text() },
    // The trim matters when one part is empty: "" and "Weber" would otherwise search for " Weber".
    run: ({ name, surname }) => lookupEsanteDirectoryId(`${name} ${surname}`.trim()),
  }),
  /** Removes a practice server's doctor from this workstation. */
  'forget-doctor': operation('desktop', {
    needs: 'nothing',
    input: { codePrestataire: filled },
    run: ({ codePrestataire }) => {
      const doctor = DoctorCode.parse(codePrestataire) ?? refuse('invalid_doctor_code');
      // A doctor whose data is held on this computer must not be dropped from its configuration
      // this way.
      if (heldDoctors().includes(doctor)) refuse('doctor_data_here');
      forgetConfiguredDoctor(doctor);
    },
  }),
  /** True when the doctor can sign on the computer that holds his data. */
  'is-doctor-pkey-decrypting': operation('GET doctors/pkey-decrypting', {
    needs: 'user',
    reads: 'doctors',
    // Only whether a pair was found goes out; the decrypted key stays in the back end.
    run: (_, { db }) => getDoctorKeysAndCert(db) !== null,
  }),
  'upload-doctor-key': operation('PUT doctors/private-key/file', {
    needs: 'settings.access',
    upload: { maxBytes: MAX_KEY_FILE_BYTES },
    input: keyFields,
    run: async (input, call) => saveKey(await buffer(call.upload), input, call),
  }),
  'save-doctor-key': keyOperation('POST doctors/private-key'),
  'replace-doctor-key': keyOperation('PUT doctors/private-key'),
  /** Whether a doctor's database opens on this computer. It never creates one. */
  'open-doctor-database': operation('GET doctors/:code_prestataire', {
    needs: 'user',
    input: { code_prestataire: filled },
    // The code from the route only selects among the held doctors. An unknown one is refused
    // before databaseOf is called.
    run: ({ code_prestataire: code }) => {
      databaseOf(heldDoctors().find((doctor) => doctor === code) ?? refuse('not_found'));
    },
  }),
};

/** The form that other programs send: the file as a JSON list of bytes. Saving and replacing are the same. */
function keyOperation(route: Route) {
  return operation(route, {
    needs: 'settings.access',
    largeInput: true,
    input: { p12: z.array(z.number().int().min(0).max(255)).max(MAX_KEY_FILE_BYTES), ...keyFields },
    // Uint8Array.from would wrap larger numbers, 256 becoming 0, so the input's range of 0 to 255
    // has to be checked first.
    run: ({ p12, ...input }, call) => saveKey(Uint8Array.from(p12), input, call),
  });
}

async function saveKey(
  p12: Uint8Array,
  { password, anyHolder }: { password: string; anyHolder: boolean },
  { db, doctor }: Call,
): Promise<void> {
  const keys = await pkcs12.extractP12KeyAndCert(p12, password);
  // The surname in the doctor's row is compared with the names in the certificate. Without a row
  // there is nothing to compare, and the call is refused.
  const holder = await pkcs12.otherHolder(keys.cert, getDoctorRow(db) ?? refuse('no_doctor'));
  // The refusal carries the holder's name, so the caller can show it and repeat the call with
  // anyHolder set.
  if (holder && !anyHolder) refuse('certificate_of_other', { holder });
  // Saving deletes this computer's earlier pair, so it comes after every check: a refused file
  // leaves that pair in place.
  saveMachineKeys(db, keys);
  // Announced after the save, so that whoever reads again because of it finds the new pair.
  announce('doctors', doctor);
}
