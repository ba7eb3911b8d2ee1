import { groupsOf } from '../group-by.ts';
import type { AnalysisBlock, PatientAppCopy, PrescriptionColumns } from '../prescriptions/prescription.ts';

/** One test of a lab request, with the request's own columns repeated. */
export interface LabTestPrescriptionRow extends PatientAppCopy {
  patient_id: number;
  analyse_list_id: number;
  analyse_created_at: string | null;
  analyse_incident_number: string | null;
  analyse_incident_date: string | null;
  analyse_list_meta: string | null;
  analyse_details_id: number;
  /** Null, with an empty code and label, if the code no longer exists. */
  code_id: number | null;
  code: string;
  label: string;
  desc: string;
}

export interface LabRequest extends PrescriptionColumns {
  id: number;
  patient_id: number;
  uploaded_at: string | null;
  tests: AnalysisBlock[];
}

/** Puts the flat rows together as requests. */
export const groupLabRequests = (rows: readonly LabTestPrescriptionRow[]): LabRequest[] =>
  groupsOf(rows, (row) => row.analyse_list_id).map((tests) => {
    const [first] = tests;
    return {
      id: first.analyse_list_id,
      patient_id: first.patient_id,
      created_at: first.analyse_created_at,
      incident_date: first.analyse_incident_date,
      incident_number: first.analyse_incident_number,
      meta: first.analyse_list_meta,
      uploaded_at: first.uploaded_at,
      tests: tests.map(({ code_id, code, label, desc }) => ({
        cnsCodeId: code_id,
        code,
        label,
        desc: desc.trim(),
      })),
    };
  });
