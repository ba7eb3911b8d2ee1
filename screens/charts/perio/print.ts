/*
 * Builds the complete HTML document for printing one periodontal chart. `buildPerioChartHtml`
 * computes the indices once, then lays out a table for each arch from the per-site data and adds
 * the summary figures, the BPE line if there is one, the coverage note and a place to sign. The
 * nested helpers share `chart`, `labels` and `teeth` through their closures, and return `html`
 * pieces that are turned into a string only at the very end. Rows and cells with nothing to show
 * are passed on as `false`, so the layout depends on `html` leaving that value out.
 */
import type { TFunction } from 'i18next';
import { printedDay } from '#shared/dates.ts';
import { html, type Printable, raw } from '#shared/documents/html.ts';
import {
  type Band,
  bands,
  bpeLine,
  calOf,
  endsAtMidline,
  type Finding,
  furcationEntries,
  hasBpe,
  isChartable,
  type PerioChartData,
  type PerioSite,
  sitesOf,
} from '#shared/perio/chart.ts';
import { gradeOf } from '#shared/perio/editing.ts';
import { computePerioIndices } from '#shared/perio/indices.ts';
import { colon } from '../../data/text.ts';
import { perioLabels } from './labels.ts';
import { shareText } from './panels.tsx';
import { oneDecimal, perioCoverage } from './summary.ts';

/**
 * The table width follows from its columns: 100px for the labels plus 48 site columns of 13px
 * makes 724px. The 48 are 16 teeth with 3 sites each, so a change to the `col` widths in
 * `archTable` needs a change here too.
 */
const style = `@page { size: A4; margin: 12mm 8mm }
  body { font: 10px Arial, sans-serif; margin: 0 } h1 { font-size: 16px }
  table { border-collapse: collapse; table-layout: fixed; width: 724px; margin: 4px 0 14px }
  td, th { height: 14px; padding: 0; border: 1px solid #bbb; text-align: center; font-size: 9px }
  th { text-align: left; font-weight: normal; padding-left: 2px; white-space: nowrap }
  .plain, .plain * { border: 0; font-weight: bold } .end { border-right-color: #444 } .midline { border-right: 2px solid #000 }
  .missing { background: #e4e4e4 } .indices span { margin-right: 14px; display: inline-block }
  .signature { margin-top: 36px } .signature span { display: inline-block; width: 60mm; border-bottom: 1px solid }`;

interface Heading {
  patientName: string;
  birthDate: string | null;
  examDate: string;
  doctorName: string;
}

export function buildPerioChartHtml(chart: PerioChartData, heading: Heading, t: TFunction): string {
  const labels = perioLabels(t);
  const indices = computePerioIndices(chart);
  // Class for the right border of a tooth's last column: a heavy line at the midline, a darker
  // thin one after the other teeth.
  const edge = (fdi: number) => (endsAtMidline(fdi) ? 'midline' : 'end');

  // Both bands are drawn over the teeth of `first`, so the two must cover the same teeth in the
  // same order or their columns would not line up.
  function archTable(first: Band, second: Band) {
    const { teeth } = bands[first];
    // Gives `false` instead of a row when no tooth has content. The test is made on the text, so a
    // grade of 0 becomes "0" and keeps the row, while undefined and the empty string do not.
    const toothRow = (label: string, content: (fdi: number) => Printable) =>
      teeth.some((fdi) => String(content(fdi) ?? '')) &&
      html`<tr><th>${label}</th>${teeth.map((fdi) => html`<td colspan="3" class="${edge(fdi)}">${content(fdi)}</td>`)}</tr>`;
    // Draws three cells per tooth. A tooth that can't be charted still gets its three cells,
    // shaded and empty, because dropping them would shift the teeth after it. `content` receives
    // undefined for a site without a record.
    const siteRow = (band: Band, label: string, content: (site: PerioSite | undefined) => Printable) =>
      html`<tr><th>${label}</th>${teeth.map((fdi) => {
        const tooth = chart.teeth[fdi];
        return sitesOf(band, fdi).map(
          (site, column) =>
            html`<td class="${column === 2 && edge(fdi)} ${!isChartable(tooth) && 'missing'}">${isChartable(tooth) && content(tooth.sites?.[site])}</td>`,
        );
      })}</tr>`;
    // Looks at all recorded sites of the arch's chartable teeth, not just those of one band, so a
    // plaque or `sup` row appears in both blocks or in neither.
    const occurs = (finding: Finding) =>
      teeth.some(
        (fdi) =>
          isChartable(chart.teeth[fdi]) &&
          Object.values(chart.teeth[fdi].sites ?? {}).some((site) => site[finding]),
      );
    // Bleeding keeps its row even without a single dot, whereas the other two findings need at
    // least one. Depths from 4 up are bold: 3 prints plain, 4 bold. An unrecorded depth counts as
    // 0 for that test but prints as undefined, not as 0.
    const block = (band: Band) => [
      html`<tr class="plain"><th colspan="49">${labels[band]}</th></tr>`,
      ...(['bop', 'plaque', 'sup'] as const).map(
        (finding) =>
          (finding === 'bop' || occurs(finding)) &&
          siteRow(band, labels[finding], (site) => !!site?.[finding] && '•'),
      ),
      siteRow(band, labels.gm, (site) => site?.gm),
      siteRow(band, labels.ppd, (site) => ((site?.ppd ?? 0) >= 4 ? html`<b>${site?.ppd}</b>` : site?.ppd)),
      siteRow(band, labels.cal, calOf),
    ];
    const numberOf = (fdi: number) =>
      chart.teeth[fdi]?.status === 'missing'
        ? html`<s>${fdi}</s>`
        : html`<b>${fdi}${chart.teeth[fdi]?.status === 'implant' && 'i'}</b>`;
    // Joins the graded entries of a tooth, an entry `b` of grade 2 becoming "B2". Without any
    // grade the result is an empty string, which lets `toothRow` drop the whole row.
    const furcationsOf = (fdi: number) =>
      furcationEntries(fdi)
        .filter((entry) => gradeOf(chart.teeth[fdi], entry) !== undefined)
        .map((entry) => entry.toUpperCase() + gradeOf(chart.teeth[fdi], entry))
        .join(' ');
    // The second block is reversed to mirror the first around the spacer row: its CAL row comes
    // first and its heading last. Reversing in place is harmless because `block` builds a new
    // array on each call.
    return html`<table><col style="width:100px"><col span="48" style="width:13px">
      ${toothRow('', numberOf)}${toothRow(labels.mobility, (fdi) => gradeOf(chart.teeth[fdi], 'mobility'))}
      ${toothRow(labels.furcation, furcationsOf)}
      ${block(first)}<tr class="plain"><td colspan="49"></td></tr>${block(second).reverse()}</table>`;
  }

  // Without a recorded depth a count of 0 would read as a finding, so a dash is printed instead.
  const ifDepths = (value: number) => (indices.recordedPpdCount ? value : '—');
  const millimetres = (value: number | null) => (value === null ? '—' : `${value} mm`);
  const figures = [
    ['BOP', shareText(indices.bopPercent, indices.bopCount)],
    ['PI', shareText(indices.plaquePercent, indices.plaqueCount)],
    ['≥4 mm', ifDepths(indices.sitesPpd4Plus)],
    ['≥5 mm', ifDepths(indices.sitesPpd5Plus)],
    ['≥6 mm', ifDepths(indices.sitesPpd6Plus)],
    ['PPD max', millimetres(indices.maxPpd)],
    ['ø PPD', oneDecimal(indices.meanPpd)],
    ['ø CAL', oneDecimal(indices.meanCal)],
    ['CAL max', millimetres(indices.maxInterdentalCal)],
    [
      labels.teeth,
      `${indices.presentTeethCount}/32${indices.implantCount ? ` (+${indices.implantCount}i)` : ''}`,
    ],
  ];
  // A null birth date or an empty doctor's name is filtered out before joining, so no stray
  // separator is left.
  const about = [
    `${t('perioChart.print.patient', 'Patient')}${colon()} ${heading.patientName}`,
    heading.birthDate &&
      `${t('perioChart.print.birthDate', 'Date de naissance')}${colon()} ${printedDay(heading.birthDate)}`,
    `${t('perioChart.print.date', 'Date de l’examen')}${colon()} ${printedDay(heading.examDate)}`,
    heading.doctorName,
  ];
  // The upper arch starts with its buccal band and the lower one with its oral band, so the oral
  // sides face each other on the page. `raw` is for the constant style alone; names and labels are
  // interpolated as ordinary values.
  return String(html`<!doctype html><html><head><meta charset="utf-8"><title>${labels.title}</title><style>${raw(style)}</style></head><body>
    <h1>${labels.title}</h1><p>${about.filter(Boolean).join(' · ')}</p>
    <b>${t('perioChart.print.upperArch', 'Maxillaire')}</b>${archTable('upperBuccal', 'upperOral')}
    <b>${t('perioChart.print.lowerArch', 'Mandibule')}</b>${archTable('lowerOral', 'lowerBuccal')}
    <p class="indices">${figures.map(([label, value]) => html`<span>${label}: <b>${value}</b></span>`)}</p>
    ${hasBpe(chart) && html`<p>BPE: ${bpeLine(chart)}</p>`}<p><i>${perioCoverage(indices, t)}</i></p>
    <p class="signature">${t('perioChart.print.signature', 'Signature')}${colon()} <span></span></p></body></html>`);
}
