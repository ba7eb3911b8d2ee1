/** The block kinds that the builder can offer, in the order in which it lists them. */
export const LAYOUT_BLOCK_KINDS = [
  'consultationData',
  'fixedData',
  'patientInfo',
  'otherFixedData',
  'historyList',
  'historyComposer',
  'consultationNotes',
  'labCharts',
  'growthCharts',
  'healthCharts',
  'invoices',
  'cnsOrdonnances',
  'aiDictation',
] as const;

/** The `type` of the consultation block that holds the measures. */
export const HEALTH_PARAMETERS = 'health_parameters';

export const MEASUREMENT_KEYS = [
  'height',
  'weight',
  'headCircumference',
  'bmi',
  'bloodPressureSystolic',
  'bloodPressureDiastolic',
  'pulse',
  'temperature',
  'oxygenSaturation',
  'waistCircumference',
] as const;
export type MeasurementKey = (typeof MEASUREMENT_KEYS)[number];

/** What a measures block shows when its item lists none. */
export const DEFAULT_MEASUREMENT_KEYS: readonly MeasurementKey[] = [
  'height',
  'weight',
  'bmi',
  'bloodPressureSystolic',
  'bloodPressureDiastolic',
  'pulse',
];

export const PATIENT_INFO_FIELDS = [
  'fullName',
  'address',
  'phone',
  'additionalPhone',
  'email',
  'insurance',
  'matricule',
  'birthDate',
  'sex',
] as const;
export type PatientInfoField = (typeof PATIENT_INFO_FIELDS)[number];
export const DEFAULT_PATIENT_INFO_FIELDS: readonly PatientInfoField[] = ['address', 'phone', 'email'];

export const GROWTH_CHART_KEYS = ['headCircumference', 'height', 'weight', 'bmi'] as const;

export const LAB_ANALYTE_KEYS = [
  'hemoglobin',
  'ferritin',
  'crp',
  'glucose',
  'hba1c',
  'creatinine',
  'egfr',
  'ldl',
  'tsh',
  'psa',
] as const;

export const HEALTH_CHART_KEYS = [
  'bloodPressure',
  'pulse',
  'weight',
  'bmi',
  'temperature',
  'oxygenSaturation',
  'waistCircumference',
] as const;

export const DEFAULT_COLUMN_WIDTH_PERCENT = 30;
export const DEFAULT_COLUMN_WIDTH_PX = 320;

/** The colours offered for icons and block titles. */
export const ICON_PALETTE = [
  '#ef4444',
  '#f97316',
  '#eab308',
  '#84cc16',
  '#10b981',
  '#06b6d4',
  '#3b82f6',
  '#8b5cf6',
  '#ec4899',
  '#64748b',
  '#000000',
] as const;
