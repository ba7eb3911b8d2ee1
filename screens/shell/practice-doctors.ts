import { useMemo } from 'react';
import { useInstallation } from './context.ts';
import { openDoctorOf } from './page.ts';

/** The codes of the doctors who work together. The demo's have their own, which shows while it stands alone. */
export function usePracticeDoctors(): string[] {
  const installation = useInstallation();
  return useMemo(() => {
    const doctors = installation.doctors.filter(({ archived }) => !archived);
    const isDemo = openDoctorOf(installation)?.isDemo ?? doctors.every((doctor) => doctor.isDemo);
    return doctors.filter((doctor) => doctor.isDemo === isDemo).map(({ codePrestataire }) => codePrestataire);
  }, [installation]);
}
