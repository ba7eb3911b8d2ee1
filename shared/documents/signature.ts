import { type Html, html } from './html.ts';

/** The doctor's signature: an image as a data URL, and its printed width. */
export interface Signature {
  image: string;
  widthMm: number;
}

const heightOf = ({ widthMm }: Signature) => Math.round(widthMm * 0.6);

/** The millimetres by which a picture may be too high for the place where a letter is signed. */
export const extraHeight = (signature: Signature | null | undefined): number =>
  signature ? Math.max(0, heightOf(signature) - 25) : 0;

/** Where the doctor signs; his picture stands there when he has one. */
export function signatureSlot(signature?: Signature | null): Html {
  if (!signature) return html`<div class="doctor-signature-slot"></div>`;
  const { image, widthMm } = signature;
  const size = `max-width:${widthMm}mm;max-height:${heightOf(signature)}mm`;
  return html`<div class="doctor-signature-slot"><img src="${image}" alt="signature" style="${size}"></div>`;
}
