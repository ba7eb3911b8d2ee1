import { type Box, shrink, usable, wrap } from './fit.ts';
import { type Html, html } from './html.ts';
import { doctorName, formatProviderCode, joined, type PrintedDoctor } from './people.ts';
import { mmPerPoint } from './text-width.ts';

/** The doctor's stamp ("cachet"); in a box, its letters shrink until all lines find room. */
export function doctorStamp(doctor: PrintedDoctor, box?: StampBox): Html {
  const [name = '', ...others] = stampLines(doctor);
  const stamp = html`<div style="font-weight:bold">${name}</div>${others.map((line) => html`<div>${line}</div>`)}`;
  if (!box) return stamp;
  const { size } = fitStamp(doctor, box);
  return size === box.size ? stamp : html`<div style="font-size:${size}pt">${stamp}</div>`;
}

type StampBox = Omit<Box, 'smallest' | 'step'>;

export function fitStamp(doctor: PrintedDoctor, box: StampBox): { size: number; fits: boolean } {
  const [name = '', ...others] = stampLines(doctor);
  const { width, height = Number.POSITIVE_INFINITY, size, pitch = 1 } = box;
  const room = width * usable;
  return shrink({ size, smallest: 5.5, step: 0.25 }, (tried) => {
    // Bold letters are a tenth wider.
    const lines =
      wrap(name, room / 1.1, tried).length + others.flatMap((line) => wrap(line, room, tried)).length;
    return lines * tried * pitch * mmPerPoint <= height;
  });
}

/** The name, even an empty one, then what is known of the code, the address and the telephone. */
function stampLines(doctor: PrintedDoctor): string[] {
  const { code_prestataire: code, telephone } = doctor;
  return [
    doctorName(doctor),
    ...[
      code && `Code médecin : ${formatProviderCode(code)}`,
      joined(', ', doctor.numeroRue, doctor.rue) || doctor.address,
      joined(' ', doctor.codePostal, doctor.localite),
      telephone && `Tél. : ${telephone}`,
    ].filter((line): line is string => !!line),
  ];
}
