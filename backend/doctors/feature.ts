/*
 * Registers everything the doctors need with the application: their operations, a job that
 * refreshes the doctor directory at 03:00 each day, and the work to do at start. The module
 * declarations merge the doctors' event, hook and refusal codes into the core's interfaces, so the
 * type checker knows them wherever those interfaces are used.
 */
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { defineFeature } from '../core/feature.ts';
import { leaveOut } from '../db/exchange-tables.ts';
import { refreshDoctorDirectory } from './directory.ts';
import { watchDoctorRecords } from './doctor-list.ts';
import { doctorOperations } from './operations.ts';

export const doctors = defineFeature({
  operations: doctorOperations,
  jobs: [{ name: 'doctor-directory', when: '0 3 * * *', run: refreshDoctorDirectory }],
  // The refresh is not awaited, so start returns without waiting for the directory.
  start() {
    watchDoctorRecords();
    void refreshDoctorDirectory();
  },
  changes: ['doctors'],
  extensions: [...leaveOut('secrets', 'doctors', 'machine_keys')],
});

declare module '../core/events.ts' {
  interface Changes {
    /** The doctors of the installation, or one of their records. */
    doctors: undefined;
  }
}

declare module '../core/data/hooks.ts' {
  interface Hooks {
    'doctor-created': { doctor: DoctorCode };
  }
}

declare module '../core/refusal.ts' {
  interface Refusals {
    doctors:
      | 'certificate_expired'
      | 'certificate_of_other'
      | 'doctor_data_here'
      | 'doctor_exists'
      | 'doctor_not_found'
      | 'instructions_not_sent'
      | 'invalid_doctor_code'
      | 'one_doctor_only'
      | 'pkcs12_incomplete'
      | 'pkcs12_password'
      | 'pkcs12_unreadable';
  }
}
