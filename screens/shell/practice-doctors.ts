import { useMemo } from 'react';
import { useInstallation } from './context.ts';
import { openDoctorOf } from './page.ts';

/**
 * The codes of the doctors who work together, or of those who are archived. The demo's have their own, which shows while
 * it stands alone.
 */
export function usePracticeDoctors({ areArchived = false } = {}): string[] {
  const installation = useInstallation();
  return useMemo(() => {
    const active = installation.doctors.filter(({ archived }) => !archived);
    const isDemo = openDoctorOf(installation)?.isDemo ?? active.every((doctor) => doctor.isDemo);
    return installation.doctors
      .filter((doctor) => doctor.archived === areArchived && doctor.isDemo === isDemo)
      .map(({ codePrestataire }) => codePrestataire);
  }, [installation, areArchived]);
}
