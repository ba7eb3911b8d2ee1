/*
 * Adds a mother and her daughter to the accounts and, for a doctor who is followed, books an
 * appointment in the mother's name with a letter as PDF. The booking waits on a timer until the
 * doctor's agenda has a person. The key pairs made here have the form that sealFor and openFor
 * expect.
 */
import { generateKeyPairSync } from 'node:crypto';
import type { AppAccount, Backend } from './backend.ts';
import { requestBooking } from './waiting.ts';

const DELAY_MS = 20_000;
const letter = [
  'Dr Livia Exemple, cardiologue',
  '',
  'Cher confrère,',
  '',
  'Merci de revoir Mme Roth, dont la tension reste élevée',
  'malgré son traitement. Son dernier contrôle date de trois mois.',
  '',
  'Document d’exemple : ces personnes n’existent pas.',
];

/** For the demo: soon after a doctor's agenda is online, a patient asks for an appointment and attaches a letter. */
export function bringBookingRequests(backend: Backend): void {
  const home = { lastName: 'Roth', address: '7, rue de la Démonstration, 4000 Esch-sur-Alzette' };
  const patient: AppAccount = {
    ...{ ...home, id: 93, firstName: 'Claire', birthDate: '1974-05-18', phone: '621 000 093' },
    ...{ email: 'claire.roth@example.org', family: [{ patientId: 94, relationshipType: 'child' }] },
    ...keyPair(),
  };
  const daughter: AppAccount = {
    ...{ ...home, id: 94, firstName: 'Emma', birthDate: '2015-09-02' },
    family: [{ patientId: 93, relationshipType: 'parent' }],
    ...keyPair(),
  };
  // Both accounts must be in the list, because the family route looks up each member by id and
  // fails on one that is missing.
  backend.accounts.push(patient, daughter);

  const { persons, reasons, appointments } = backend.agenda;
  backend.events.on('followed', (doctorId) => {
    // Tries again every 20 seconds until a person exists. Thanks to unref, a waiting timer doesn't
    // keep the process alive.
    const timer = setInterval(async () => {
      const doctor = backend.doctors.find(({ id }) => id === doctorId)!;
      const person = persons.find((each) => each.doctorId === doctorId);
      // A doctor is followed from his signature on, and his agenda comes later.
      if (!person) return;
      // Stopped before the PDF is awaited, or a slow letter would let the next tick book as well.
      clearInterval(timer);
      if (appointments.some((row) => row.doctorId === doctorId && row.patient_id === patient.id)) return;
      const reason = reasons.find((each) => each.personIds.includes(person.id));
      const files = [
        { filename: 'lettre-du-cardiologue.pdf', mimeType: 'application/pdf', bytes: await letterPdf() },
      ];
      requestBooking(backend, doctor, patient, { person, reason, startAt: nextWorkday(), files });
    }, DELAY_MS).unref();
  });
}

/** The keys of a new account in the patient app. */
export function keyPair() {
  // A JWK holds the raw 32 bytes of each key as base64url, and raw turns them into plain base64.
  const { publicKey, privateKey } = generateKeyPairSync('x25519');
  const raw = (text: string | undefined) => Buffer.from(text!, 'base64url').toString('base64');
  return {
    publicKey: raw(publicKey.export({ format: 'jwk' }).x),
    privateKey: raw(privateKey.export({ format: 'jwk' }).d),
  };
}

/** After the consultation hours, so that no other appointment is there. */
function nextWorkday(): Date {
  const date = new Date();
  // Sunday is 0 and Saturday 6, so both leave 0 when divided by 6. From a Friday the loop passes
  // both and stops on Monday, and it moves on by at least one day.
  do date.setDate(date.getDate() + 1);
  while (date.getDay() % 6 === 0);
  date.setHours(18, 0, 0, 0);
  return date;
}

async function letterPdf(): Promise<Uint8Array> {
  const { PDFDocument } = await import('@cantoo/pdf-lib');
  const pdf = await PDFDocument.create();
  // PDF measures in points from the bottom left corner of this A4 page. The first of the eight
  // lines stands at 740 and the last at 740 - 7 * 20 = 600.
  pdf.addPage([595, 842]).drawText(letter.join('\n'), { x: 70, y: 740, size: 13, lineHeight: 20 });
  return pdf.save();
}
