import type { DemoPractice } from '../../core/demo-practice.ts';
import { installDemoDoctorCertificate } from '../p12/demo.ts';
import { chooseNative } from './deployment.ts';

/** The demo can't count on Docker. */
export async function* seedEconnector({ doctors }: DemoPractice): AsyncIterable<number> {
  for (const doctor of doctors) await chooseNative(doctor, true);
  await installDemoDoctorCertificate(doctors[0]);
  yield 1;
}
