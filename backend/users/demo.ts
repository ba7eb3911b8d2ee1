import { defaultDeniedPermissions, type Permission } from '#shared/permissions.ts';
import type { DemoPractice } from '../core/data/demo-practice.ts';
import { setStoredUserPassword } from '../core/data/installation.ts';
import { createPracticeUser } from './practice-users-changes.ts';

/** The sign-ins of the demo's people. The first doctor administers the practice. */
export async function* seedDemo({ doctors, dietitian, people }: DemoPractice): AsyncIterable<number> {
  const codes = [...doctors, dietitian].map(({ doctor }) => doctor);
  const { doctor, colleague, secretary } = people;
  // She sorts the scans and answers the practice's mail.
  const denied: Permission[] = [
    ...defaultDeniedPermissions.filter((right) => right !== 'email.access'),
    'settings.access',
  ];
  const asDoctor = { address: null, passwordsAt: () => [doctor.password] };
  await createPracticeUser(asDoctor, { ...doctor, deniedPermissions: [], doctors: codes });
  yield 0.4;
  await createPracticeUser(asDoctor, { ...colleague, deniedPermissions: [], doctors: [doctors[1].doctor] });
  yield 0.7;
  await createPracticeUser(asDoctor, { ...secretary, deniedPermissions: denied, doctors: codes });
  // Whoever tries the demo shouldn't have to type anything.
  for (const code of codes) setStoredUserPassword(code, doctor.password);
  yield 1;
}
