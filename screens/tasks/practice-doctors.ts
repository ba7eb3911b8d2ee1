import { useInstallation } from '../shell/context.ts';
import { openDoctorOf } from '../shell/page.ts';

/** The codes of the doctors who share the task board. The demo's have their own. */
export function usePracticeDoctors(): string[] {
  const installation = useInstallation();
  const isDemo = openDoctorOf(installation)?.isDemo;
  return installation.doctors.flatMap((doctor) =>
    doctor.archived || doctor.isDemo !== isDemo ? [] : doctor.codePrestataire,
  );
}
