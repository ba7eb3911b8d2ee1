export interface WorkLeaveDiagnosis {
  /** Two digits. */
  code: string;
  icd10: string;
  label: string;
}

/** A sample of the CNS's list. Add its other rows here: a code without a row is offered without a label. */
const labelled: Record<string, [icd10: string, label: string]> = {
  '00': ['H81.1', 'Vertige bénin paroxystique'],
  '01': ['G43.9', 'Migraine, sans précision'],
  '02': ['I64', 'Accident vasculaire cérébral, non précisé'],
  '12': ['U07.10', 'COVID-19, forme respiratoire'],
  '61': ['I10', 'Hypertension essentielle (primitive)'],
  '64': ['Z32.1', 'Grossesse confirmée'],
  '74': ['F32.9', 'Épisode dépressif, sans précision'],
  '99': ['C55', 'Tumeur maligne utérus'],
};

/** The diagnosis codes "00" to "99" of the work-incapacity certificate, with their ICD-10 equivalents. */
export const workLeaveDiagnosisCodes: readonly WorkLeaveDiagnosis[] = Array.from(
  { length: 100 },
  (_, index) => {
    const code = String(index).padStart(2, '0');
    const [icd10 = '', label = ''] = labelled[code] ?? [];
    return { code, icd10, label };
  },
);

export const isDiagnosisListSample = workLeaveDiagnosisCodes.some(({ label }) => !label);
