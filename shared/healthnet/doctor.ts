import { isDietitianDoctor } from '../doctors/specialities.ts';

/** Who bills the CNS through HealthNet: the specialities whose rules are in resources/healthnet/. */
export const isHealthNetDoctor = isDietitianDoctor;
