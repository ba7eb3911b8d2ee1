import { html, raw } from './html.ts';

export interface PatientLabelPrintSettings {
  fontFamily: string;
  /** In points. */
  fontSize: number;
  /** A multiple of the font size. */
  lineHeight: number;
}

export type LabelOrientation = 'horizontal' | 'vertical';

export const defaultLabelSettings: PatientLabelPrintSettings = {
  fontFamily: 'Arial',
  fontSize: 10,
  lineHeight: 1.2,
};

/** Completes a stored record: a field that is missing or of the wrong type takes its default. */
export function labelSettingsOf(
  stored: Readonly<Record<string, unknown>> | null | undefined,
): PatientLabelPrintSettings {
  const field = <Name extends keyof PatientLabelPrintSettings>(name: Name) =>
    (typeof stored?.[name] === typeof defaultLabelSettings[name]
      ? stored?.[name]
      : defaultLabelSettings[name]) as PatientLabelPrintSettings[Name];
  return { fontFamily: field('fontFamily'), fontSize: field('fontSize'), lineHeight: field('lineHeight') };
}

/** The page in millimetres, as the printer feeds a label of 62 × 29 mm. */
export const labelPageSize = (orientation: LabelOrientation) =>
  orientation === 'vertical' ? { width: 29, height: 62 } : { width: 62, height: 29 };

/** The complete page of one label, for the printer and the preview alike. A text that is too long is clipped. */
export const patientLabelHtml = (
  text: string,
  title: string,
  settings: PatientLabelPrintSettings,
  orientation: LabelOrientation,
): string =>
  String(html`<!doctype html>
<html>
<head><meta charset="utf-8"><title>${title}</title><style>${raw(patientLabelPrintCss(settings, orientation))}</style></head>
<body><div class="label"><div>${text}</div></div></body>
</html>`);

function patientLabelPrintCss(
  { fontFamily, fontSize, lineHeight }: PatientLabelPrintSettings,
  orientation: LabelOrientation,
): string {
  const { width, height } = labelPageSize(orientation);
  // The family is stored text, which must not reach out of its rule.
  const family = fontFamily.replace(/[^\p{L}\d -]/gu, '');
  const turn =
    orientation === 'vertical' ? 'transform: translateY(62mm) rotate(-90deg); transform-origin: 0 0' : '';
  return `
@page { size: ${width}mm ${height}mm; margin: 0 }
html, body { width: ${width}mm; height: ${height}mm; margin: 0; overflow: hidden; background: #fff; print-color-adjust: exact }
body { contain: strict; min-height: ${height - 0.5}mm }
.label { position: absolute; top: 0; left: 0; box-sizing: border-box; width: 62mm; height: 29mm; padding: 3mm 3mm 2mm; break-inside: avoid; ${turn} }
.label > div { height: 100%; overflow: hidden; color: #000; font: ${fontSize}pt/${lineHeight} "${family}", sans-serif; white-space: pre-wrap; overflow-wrap: anywhere }`;
}
