import { type Html, html } from './html.ts';

/** The doctor's signature: an image as a data URL, and its printed width. */
export interface Signature {
  image: string;
  widthMm: number;
}

/** Where the doctor signs; his picture stands there when he has one. */
export function signatureSlot(signature?: Signature | null): Html {
  if (!signature) return html`<div class="doctor-signature-slot"></div>`;
  const { image, widthMm } = signature;
  const size = `max-width:${widthMm}mm;max-height:${Math.round(widthMm * 0.6)}mm`;
  return html`<div class="doctor-signature-slot"><img src="${image}" alt="signature" style="${size}"></div>`;
}
