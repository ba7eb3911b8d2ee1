import { Paper } from '@mantine/core';
import { useLocation } from 'react-router';
import { PageFrame } from '../ui/page-frame.tsx';
import { valuesFromSearch } from './card-values.ts';
import { useOpenPatient } from './current-patient.ts';
import { PatientFinder } from './patient-finder.tsx';
import { usePatientForm } from './patient-form.tsx';

/** Where a doctor begins who works from the records. Other pages may lead here with a text to search. */
export function PatientSearchPage() {
  const openPatient = useOpenPatient();
  const location = useLocation();
  const [form, openForm] = usePatientForm(openPatient);
  return (
    <PageFrame width="form">
      <Paper p="md">
        <PatientFinder
          key={location.key}
          initial={(location.state as { query?: string } | null)?.query}
          onFound={openPatient}
          onCreate={(typed) => openForm({ values: valuesFromSearch(typed) })}
        />
      </Paper>
      {form}
    </PageFrame>
  );
}
