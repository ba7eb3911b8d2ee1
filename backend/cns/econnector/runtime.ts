import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { DoctorData } from '../../core/database.ts';
import type { Progress, Release } from './releases.ts';

/** One way to run a doctor's own eConnector on this computer. */
export interface Runtime {
  /** Its folder on the download host. */
  channel: string;
  isInstalled(version: string): Promise<boolean>;
  install(release: Release, progress: Progress): Promise<void>;
  /** Returns the doctor's instance while it runs. */
  find(here: DoctorData): Promise<Instance | null>;
  start(here: DoctorData, version: string, port: number): Promise<void>;
  stop(doctor: DoctorCode): Promise<void>;
  logs(doctor: DoctorCode): Promise<string>;
}

export interface Instance {
  port: number;
  version: string;
  /** It holds other certificates than the saved ones. */
  isStale?: boolean;
}
