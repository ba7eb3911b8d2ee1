import { datamatrix, drawingSVG, qrcode } from 'bwip-js/generic';
import { localDay } from '../dates.ts';
import { type Html, raw } from './html.ts';
import type { PrintedDoctor, PrintedPatient } from './people.ts';

/** What the 2D code of a CNS form says. */
export interface CnsCode {
  /** "DMMHRB01" */
  form: string;
  /** The identifier under which this software is registered with the CNS. */
  software: string;
  doctor: PrintedDoctor;
  patient: PrintedPatient;
  /** In place of the patient's, where the form insures somebody else. */
  matricule?: string;
  /** The document's own identifier. */
  id?: string;
  isPaid?: boolean;
  pages?: number;
  /** "YYYY-MM-DD"; today when the form has no date of its own. */
  day?: string;
}

/** The 2D code as it stands on the form, 20 mm wide. A code that can't be drawn leaves its field empty. */
export function cnsCodeImage(code: CnsCode): Html | null {
  try {
    const svg = drawDataMatrix(cnsCodeText(code));
    return raw(svg.replace('<svg', '<svg style="width:20mm;height:20mm"'));
  } catch (error) {
    console.error('Erreur de génération DataMatrix:', error);
    return null;
  }
}

export function cnsCodeText({
  form,
  software,
  doctor,
  patient,
  matricule,
  id,
  isPaid,
  pages,
  day,
}: CnsCode): string {
  const isShort = form === 'DMOVC01';
  const isBare = isShort || form === 'DMCMSS01';
  const insured = matricule || (patient.no_matricule ? '' : (patient.matricule ?? ''));
  return [
    form,
    !isBare && `AGI${software}`,
    `U${isShort ? '' : (id ?? '')}`,
    `M${insured}`,
    `P${doctor.code_prestataire ?? ''}`,
    `D${(day ?? localDay()).replaceAll('-', '')}`,
    feeNotes.has(form) && `Q${isPaid ? 1 : 0}`,
    `NP${pages ?? 1}`,
    (feeNotes.has(form) || prescriptions.has(form)) && (isShort ? 'AN0' : 'AN0#AP0'),
    'V001',
  ]
    .filter(Boolean)
    .join('#');
}

/** Leads from the notes of a certificate to the CNS address that they name. */
export function cnsQrCode(address: string): Html {
  const svg = drawQrCode(address);
  return raw(svg.replace('<svg', '<svg style="float:right;width:15mm;height:15mm;margin-left:1mm"'));
}

/** Encoding is slow, and a live preview asks for the same code at every key. */
function cacheLast(draw: (text: string) => string): (text: string) => string {
  let last: { text: string; svg: string } | undefined;
  return (text) => {
    if (last?.text !== text) last = { text, svg: draw(text) };
    return last.svg;
  };
}

const drawDataMatrix = cacheLast((text) => datamatrix({ bcid: 'datamatrix', text }, drawingSVG()));
const drawQrCode = cacheLast((text) => qrcode({ bcid: 'qrcode', text }, drawingSVG()));

const feeNotes = new Set(['DMMHPID01', 'DMMHRB01']);
const prescriptions = new Set(
  (
    'DMOLAB01 DMOKIN01 DMOINF01 DMOPTH01 DMODIE01 DMOORT01 DMOSAF01 DMOREE01 DMOPDSL01 DMOPDS01 DMOTES01 ' +
    'DMOTSA01 DMODS01 DMOLUN01 DMOVC01 DMODIA01 DMOPR101 DMOTPR01 DMOTPA01 DMOTAE01 DMOMED01'
  ).split(' '),
);
