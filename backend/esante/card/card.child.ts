import { createHash, X509Certificate } from 'node:crypto';
import { serveProcess } from '../../core/processes/process.ts';
import { refuse } from '../../core/refusal.ts';
import { attribute, CardError, CardLibrary, CERTIFICATE, long, PRIVATE_KEY } from './pkcs11.ts';

export interface Card {
  /** Base64 of the DER form. */
  certificate: string;
  /** The name on the card. */
  holder: string;
}

interface Found extends Card {
  slot: number;
  keyId: Buffer;
  until: number;
}

/** The certificate of each card in a reader. It needs no PIN. */
function readCards(library: CardLibrary, label: string): Found[] {
  return library.slots().flatMap((slot) => {
    try {
      return library.inSession(slot, (session) => {
        const wanted = [[attribute.class, long(CERTIFICATE)] as const];
        const named = label ? [...wanted, [attribute.label, Buffer.from(label)] as const] : wanted;
        const certificates = library.find(session, named).map((object) => {
          const der = library.read(session, object, attribute.value);
          return {
            der,
            keyId: library.read(session, object, attribute.id),
            parsed: new X509Certificate(der),
          };
        });
        // The issuers' certificates may be on the card too.
        const own = certificates.find(({ parsed }) => !parsed.ca);
        if (!own) return [];
        const { der, keyId, parsed } = own;
        const until = Date.parse(parsed.validTo);
        return [{ slot, keyId, until, certificate: der.toString('base64'), holder: holderOf(parsed) }];
      });
    } catch (error) {
      // A blank or foreign card in another reader is no reason to stop.
      if ((error as Error).message !== 'CKR_TOKEN_NOT_RECOGNIZED')
        console.warn(`the card in reader ${slot} is not readable: ${(error as Error).message}`);
      return [];
    }
  });
}

function holderOf({ subject }: X509Certificate): string {
  const field = (name: string) => new RegExp(`^${name}=(.*)$`, 'm').exec(subject)?.[1] ?? '';
  return `${field('GN')} ${field('SN')}`.trim() || field('CN');
}

function withLibrary<Result>(path: string, use: (library: CardLibrary) => Result): Result {
  try {
    const library = new CardLibrary(path);
    try {
      return use(library);
    } finally {
      library.close();
    }
  } catch (error) {
    if (!(error instanceof CardError)) throw error;
    if (error.message === 'CKR_PIN_LOCKED') return refuse('esante_pin_locked');
    return /_PIN_/.test(error.message)
      ? refuse('esante_pin_wrong')
      : refuse('esante_card_unusable', { reason: error.message });
  }
}

export const cardTasks = serveProcess({
  /** The one that is valid the longest comes first. */
  list: (path: string, label: string): Card[] =>
    withLibrary(path, (library) =>
      readCards(library, label)
        .sort((one, other) => other.until - one.until)
        .map(({ certificate, holder }) => ({ certificate, holder })),
    ),

  /** Signs with the card that holds this certificate. The PIN is given to no other card, and only once. */
  sign: (path: string, label: string, certificate: string, pin: string, data: Uint8Array): Uint8Array =>
    withLibrary(path, (library) => {
      const card = readCards(library, label).find((each) => each.certificate === certificate);
      if (!card) return refuse('esante_no_card');
      return library.inSession(card.slot, (session) =>
        library.loggedIn(session, pin, () => {
          const keyTemplate = [
            [attribute.class, long(PRIVATE_KEY)],
            [attribute.id, card.keyId],
          ] as const;
          const [key] = library.find(session, keyTemplate);
          if (key === undefined) return refuse('esante_card_unusable');
          const bytes = Buffer.from(data);
          return library.sign(session, key, bytes, createHash('sha256').update(bytes).digest());
        }),
      );
    }),
});
