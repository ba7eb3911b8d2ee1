/*
 * Lists the stored columns of the work-incapacity certificate with their kinds; page.ts derives
 * its row type from it.
 */
import type { Layout } from '../../pages/columns.ts';

/**
 * `fields` names the two columns whose `sentAs` name in form.ts isn't simply the column name in
 * camel case.
 */
export const layout = {
  columns: {
    incident_date: 'day',
    incident_number: 'textOrEmpty',
    start_date_of_work_incapacity: 'day',
    end_date_of_work_incapacity: 'day',
    hospitalization: 'flag',
    authorized_leave: 'flag',
    diagnosis_code: 'textOrEmpty',
    icd10_code: 'textOrEmpty',
    cas: 'flag',
    cas_number: 'digits',
    third_party_involvement: 'flag',
    third_party_incident_date: 'day',
  },
  fields: { cas: 'case', cas_number: 'caseNumber' },
} as const satisfies Layout;
