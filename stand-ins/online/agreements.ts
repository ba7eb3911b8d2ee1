/*
 * Answers the requests by which an agreement gets signed, in three steps that must follow each
 * other. A code is mailed, the right code is exchanged for a ticket and the rendered text, and the
 * ticket is spent when the signed package comes in. The codes, the tickets and the end of the hash
 * chain live in the closure of `agreementRoutes`, so each call starts with none. `POST
 * /user-agreements` stands apart: it checks an uploaded PDF and its proofs without code or ticket.
 */
import { createHash, createHmac, randomBytes, randomInt } from 'node:crypto';
import { json, type StandInRequest } from '../harness.ts';
import type { Backend, RegisteredDoctor } from './backend.ts';
import type { Routes } from './routes.ts';

const LIFETIME_SECONDS = 600;
/**
 * The count goes up before the code is compared, so guesses 1 to 5 are looked at and the sixth
 * gets 429.
 */
const MOST_GUESSES = 5;

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');
/**
 * `Buffer.from` throws on undefined, so a missing field falls back to a string and is left to the
 * hash comparisons.
 */
const decode = (base64: string) => Buffer.from(base64 ?? '', 'base64').toString();
/**
 * In milliseconds, to compare with `Date.now()`: 600 seconds become 600,000. Codes and tickets
 * each get this span from their own start.
 */
const expiry = () => Date.now() + LIFETIME_SECONDS * 1000;

/** Witnesses signatures: mails codes that expire, gives single-use tickets, and archives only the text it rendered. */
export function agreementRoutes({ doctors, sendMail, signatureCode }: Backend): Routes {
  const codes = new Map<string, { code: string; expires: number; guesses: number }>();
  // By acceptance ticket, what was rendered and proven at verification. The final request is
  // measured against this, not against what it says about itself.
  const tickets = new Map<
    string,
    {
      text: string;
      templateHash: string;
      email: string;
      verifiedAt: string;
      expires: number;
      doctor?: RegisteredDoctor;
    }
  >();
  // Drawn anew for each set of routes, so a seal can't be recomputed after a restart.
  const sealKey = randomBytes(32);
  let last = { id: 0, chainHash: '' };

  /** The agenda's documents need a doctor of the register, known by key or by activation code. */
  function readCodeRequest({ body }: StandInRequest, byKey?: RegisteredDoctor) {
    const sent = JSON.parse(String(body));
    const template = decode(sent.documentTemplateBase64);
    const isAgenda = String(sent.type).startsWith('agenda');
    // A doctor known by his key wins over id and activation code. Without a match the name stays
    // undefined and the request ends in 400. Other types ignore the key and take the signer's name
    // as declared.
    const doctor = isAgenda
      ? (byKey ??
        doctors.find(
          ({ id, activationCode }) => id === sent.doctorId && activationCode === sent.activationCode,
        ))
      : undefined;
    const name: string | undefined = isAgenda ? doctor?.name : sent.signerName;
    if (!name || !sent.email || !sent.doctorCodePrestataire || sha256(template) !== sent.documentTemplateHash)
      return null;
    // Verification must send the same email, name and template hash as the request did, or it
    // finds no code.
    return { sent, template, doctor, name, key: [sent.email, name, sent.documentTemplateHash].join() };
  }

  return {
    'POST /agreements/code/request'(request, byKey) {
      const read = readCodeRequest(request, byKey);
      if (!read) return { status: 400 };
      // `randomInt` leaves out its upper bound, so the number has at most six digits; 42 is sent
      // as "000042".
      const code = signatureCode ?? String(randomInt(1_000_000)).padStart(6, '0');
      // A new request replaces the earlier code for this key and sets its guesses back to zero.
      codes.set(read.key, { code, expires: expiry(), guesses: 0 });
      sendMail({ to: read.sent.email, subject: 'Code de signature', code });
      return json({ requestAccepted: true, expiresIn: LIFETIME_SECONDS });
    },

    'POST /agreements/code/verify'(request, byKey) {
      const read = readCodeRequest(request, byKey);
      if (!read) return { status: 400 };
      const { sent, template, doctor, name, key } = read;
      const issued = codes.get(key);
      // Counted before anything is compared, so once the guesses are used up even the right code
      // is refused until a new one is requested.
      if (issued && ++issued.guesses > MOST_GUESSES) return { status: 429 };
      if (!issued || issued.code !== sent.code || issued.expires < Date.now())
        return json({ verified: false });
      // A code works once. It is spent even if the rendering below ends in 422.
      codes.delete(key);

      const known: Record<string, string> = {
        DOCTOR_NAME: name,
        DOCTOR_CODE: sent.doctorCodePrestataire,
        DOCTOR_EMAIL: sent.email,
        CURRENT_DATE: new Date().toLocaleDateString('fr-LU', { dateStyle: 'long' }),
        REFERENCE_CONTRACT_ACCEPTED_DATE: sent.referenceContractAcceptedDate,
        REFERENCE_CONTRACT_NAME: sent.referenceContractName,
      };
      const renderValues: Record<string, string | undefined> = {};
      // Fills the placeholders and notes each one used. Signs with a meaning in HTML become
      // numeric references, an ampersand turning into &#38;, so a value can't add markup to the
      // agreement.
      const text = template.replace(/\{\{(\w+)\}\}/g, (_, placeholder) => {
        renderValues[placeholder] = known[placeholder];
        return String(known[placeholder]).replace(/["&'<>]/g, (sign) => `&#${sign.codePointAt(0)};`);
      });
      // An unknown placeholder, or a known one whose value wasn't sent, was noted as undefined. No
      // ticket is given for a text with such a gap.
      if (Object.values(renderValues).includes(undefined)) return { status: 422 };
      const [acceptanceTicket, verifiedAt] = [randomBytes(24).toString('hex'), new Date().toISOString()];
      const templateHash = sent.documentTemplateHash;
      tickets.set(acceptanceTicket, {
        text,
        templateHash,
        email: sent.email,
        verifiedAt,
        expires: expiry(),
        doctor,
      });
      return json({
        verified: true,
        acceptanceTicket,
        verifiedAt,
        verifiedEmail: sent.email,
        expiresIn: LIFETIME_SECONDS,
        documentTemplateHash: templateHash,
        agreementHash: sha256(text),
        agreementTextBase64: Buffer.from(text).toString('base64'),
        doctorCodePrestataire: sent.doctorCodePrestataire,
        ...(doctor
          ? { authoritativeDoctorName: name, doctorId: doctor.id }
          : { identitySource: 'declared', signerName: name, renderValues }),
      });
    },

    'POST /agreements'({ body }) {
      const sent = JSON.parse(String(body));
      const ticket = tickets.get(sent.acceptanceTicket);
      // Removed before any check, so a ticket is spent by a failed attempt too.
      tickets.delete(sent.acceptanceTicket);
      if (!ticket || ticket.expires < Date.now()) return { status: 403 };
      const packageText = decode(sent.signaturePackageBase64);
      // Text and template must match what the ticket remembers, and the package must match its own
      // hash.
      const isUnaltered =
        decode(sent.agreementTextBase64) === ticket.text &&
        sent.agreementHash === sha256(ticket.text) &&
        sha256(decode(sent.documentTemplateBase64)) === ticket.templateHash &&
        sent.signaturePackageHash === sha256(packageText);
      if (!isUnaltered) return { status: 422 };
      // Each hash covers the one before it, so changing an earlier package would change all later
      // hashes. Ids count up from 1.
      last = { id: last.id + 1, chainHash: sha256(last.chainHash + sent.signaturePackageHash) };
      // This is the object in the backend's own list, so other routes see the signature at once.
      if (ticket.doctor) ticket.doctor.signed = [...(ticket.doctor.signed ?? []), sent.type];
      sendMail({ to: ticket.email, subject: 'Copie du document signé' });
      return json({
        ...last,
        identityBasis: 'professional_email_otp',
        identitySource: ticket.doctor ? 'register' : 'declared',
        evidenceKeyVersion: 1,
        evidenceSeal: createHmac('sha256', sealKey).update(last.chainHash).digest('hex'),
        verifiedAt: ticket.verifiedAt,
        verifiedEmail: ticket.email,
        acceptedAt: JSON.parse(packageText).acceptedAt,
        receivedAt: new Date().toISOString(),
        documentTemplateHash: ticket.templateHash,
        agreementHash: sent.agreementHash,
        signaturePackageHash: sent.signaturePackageHash,
        agreementTextBase64: sent.agreementTextBase64,
        signaturePackageBase64: sent.signaturePackageBase64,
        emailSent: true,
        copyPending: false,
      });
    },

    'POST /agreements/resend-missing-copies': (_, doctor) =>
      doctor ? json({ success: true, failed: 0 }) : { status: 401 },

    async 'POST /user-agreements'({ body, headers }) {
      const contentType = { 'content-type': headers['content-type'] ?? '' };
      // `Response` parses the multipart body. It needs the original content type, which carries
      // the boundary between the parts.
      const form = await new Response(new Uint8Array(body), { headers: contentType }).formData();
      const { proofs, dispatchEmail } = JSON.parse(String(form.get('metadata')));
      // Reading a binary file as text garbles much of it, but the ASCII signature at its start
      // survives.
      const isWhole =
        (await (form.get('file') as Blob).text()).startsWith('%PDF') &&
        sha256(decode(proofs.agreementContent.contentBase64)) === proofs.agreementContent.hash &&
        sha256(decode(proofs.signaturePackage.canonicalJsonBase64)) === proofs.signaturePackage.hash;
      if (!isWhole) return { status: 422 };
      sendMail({ to: dispatchEmail, subject: 'Copie du DPA' });
      return json({ success: true });
    },
  };
}
