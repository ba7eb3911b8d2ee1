/** Parses a list of codes separated by spaces, with hyphens for ranges: "GPD13 2M01-2M15 CLA11M-CLA19M". */
export function codes(list: string): string[] {
  return list.split(/\s+/).filter(Boolean).flatMap(expandRange);
}

function expandRange(item: string): string[] {
  if (/^[0-9A-Z]+$/.test(item)) return [item];
  const [, letters, first = '', end, last] = /^([0-9]?[A-Z]+)(\d+)([A-Z]*)-\1(\d+)\3$/.exec(item) ?? [];
  // A typo in a list would otherwise make a rule that never fires.
  if (!(Number(first) < Number(last))) throw new Error(`Neither a code nor a range of codes: ${item}`);
  return Array.from(
    { length: Number(last) - Number(first) + 1 },
    (_, step) => letters + String(Number(first) + step).padStart(first.length, '0') + end,
  );
}

export const DELIVERY_CODES = 'NVD11-NVD15 NVA11-NVA13';
export const COMPLICATION_CODES =
  'NXD11 NXD12 NXD13 NXD14 NXA11 NXD15 NXD16 NXD17 NXQ11 NXQ12 NXD18 NXA12 NXA13';
export const UTERUS_EVACUATION_CODES = 'NTD11 NTQ11 NTQ12 NTQ13 NTD12 NTD13 NTQ14';
export const CONTRACEPTION_VISIT_CODES = 'NZA11 NZA12 NZA13 NZD11 NZD12 NZD13';
/** Bile duct surgery. */
export const REM061_LS_CODES = 'LSC01-LSC09 LSR01-LSR09 LSA01-LSA09 LSQ01';
export const HEART_SURGERY_HOSPITAL_CODES = 'HQA02 HQC01 HSA01 HSA21 HTA01 HLA08 2C21 2C22';
export const APPLICATOR_CODES = 'KQD11 KQD12 KQQ12 KQQ13';
export const BRACHYTHERAPY_CODES = 'KRQ11 KRB11';
export const NEURO_CAC_CODES = '1N11 1N32 1N33 1N34';
export const NEUROSURGERY_SERVICE_CODES =
  'YJQ11 YJA12 YJD13 YNC15 YNH16 YNA17-YNA19 YNA21-YNA27 YNP29 YPD11 YPD12 YPA13-YPA15 YQC16 YQA27 YRA11-YRA15 YRH16-YRH19 YRH21-YRH28 YTA11 YUA11-YUA17 YVQ11-YVQ13 YVA14';
export const CHRONIC_PAIN_CODES = 'YVB11 YZF11 YVQ21 YVB12 YVB13 YZP11 YVP11 YZB11 YMQ11 YMQ12 YMQ13 YZQ11';

/** KNQ11 may be performed outside the specialised radiotherapy establishment after this day. */
export const KNQ11_LAST_DAY = '2026-11-30';

/** Codes billed at full rate beside one of their partners. */
export const FULL_RATE_PARTNERS = new Map([
  fullRate('LWD21', 'LWD16', 'REM #40 pt 4'),
  fullRate(
    'LRE11',
    'LDE17 LGE17 LDE18 LGE18 LGE19 LDE19 LGE21 LDE21 LGE22 LRE14-LRE19 LRE21-LRE25',
    'REM #40 pt 5',
  ),
  fullRate('LCM11', 'LCM13 LCM14 LCM15', 'REM #45 pt 2'),
  fullRate('LCM12', 'LCM14 LCM15', 'REM #45 pt 3'),
  fullRate('CZA13', 'CGA11 CLA11 CLA13 CLA15 CLA17 CLA19 CLA21', 'REM #50 pt 9'),
  fullRate('CZA14', 'CGA12 CLA12 CLA14 CLA16 CLA18 CLA19 CLA21', 'REM #50 pt 10'),
  fullRate('CQA26', 'CQA25 2L73 2L76 CPA15-CPA19 CPA21-CPA29 CQA11-CQA19', 'REM #70 pt 3'),
  fullRate('CZA12', 'CSA18 CTA13 CTA14', 'REM #71 pt 3'),
]);

function fullRate(code: string, partners: string, ref: string) {
  return [code, { partners, codes: new Set(codes(partners)), ref }] as const;
}
