import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { foldName } from '#shared/patients/names.ts';
import { askProcess } from '../../core/processes/process.ts';
import { refuse } from '../../core/refusal.ts';
import type { Signer } from '../../network/soap/signature.ts';
import type { Card, cardTasks } from './card.child.ts';

/** Samples: the middleware's manual names its library. */
const defaultLibraries: Partial<Record<NodeJS.Platform, string>> = {
  win32: 'C:\\Program Files\\LuxTrust\\Middleware\\pkcs11.dll',
  darwin: '/Library/LuxTrust/pkcs11.dylib',
  linux: '/usr/lib/luxtrust/pkcs11.so',
};

/** A reader that waits for its driver would never return. */
const TIMEOUT_MS = 60_000;

/** Who must hold the card. */
export interface CardOwner {
  authorLastname: string;
  authorFirstname: string;
  /** The fingerprint of a card that bears another form of his name, and that he has confirmed. */
  card: string | null;
}

/**
 * The doctor's own smart card in one of this computer's readers. The certificates are read before any PIN is used, so
 * that a PIN never reaches somebody else's card, where it would count as a wrong one.
 */
export async function cardSigner(owner: CardOwner, pin: string): Promise<Signer> {
  const library = process.env.VUZO_CARD_LIBRARY || defaultLibraries[process.platform] || '';
  if (!existsSync(library)) return refuse('esante_middleware_missing');
  const label = process.env.VUZO_CARD_CERTIFICATE ?? '';
  // A software token, as in tests and the demo, reads where its keys are from this variable.
  const env = { SOFTHSM2_CONF: process.env.SOFTHSM2_CONF, HOME: process.env.HOME };
  const cards = askProcess<typeof cardTasks>('esante-card', { timeoutMs: TIMEOUT_MS, env });
  const found = await cards.list(library, label);
  if (!found.length) return refuse('esante_no_card');
  const named = found.filter((card) => names(card, owner));
  // Anna Weber and Anna Marie Weber may work here both.
  const isNameClear = new Set(named.map(({ holder }) => holder)).size === 1;
  const own = found.find((card) => fingerprintOf(card) === owner.card) ?? (isNameClear && named[0]);
  if (!own)
    return refuse('esante_card_unknown', {
      cards: (named.length ? named : found).map((card) => ({
        holder: card.holder,
        card: fingerprintOf(card),
      })),
    });
  const { certificate } = own;
  return {
    certificate,
    sign: async (data) => Buffer.from(await cards.sign(library, label, certificate, pin, data)),
  };
}

const fingerprintOf = ({ certificate }: Card) =>
  createHash('sha256').update(Buffer.from(certificate, 'base64')).digest('hex');

/** The card may hold further first names. */
function names({ holder }: Card, { authorFirstname, authorLastname }: CardOwner): boolean {
  const onCard = foldName(holder).split(' ');
  const [firstName = ''] = foldName(authorFirstname).split(' ');
  return [firstName, ...foldName(authorLastname).split(' ')].every((word) => onCard.includes(word));
}
