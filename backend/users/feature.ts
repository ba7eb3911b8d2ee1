import { practiceOf } from '../core/data/demo-practice.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { heldDoctors } from '../core/data/installation.ts';
import { defineFeature } from '../core/feature.ts';
import { leaveOut } from '../db/exchange-tables.ts';
import { seedDemo } from './demo.ts';
import { linkPeople } from './link-people.ts';
import { takeOverPersonWrites } from './old-person-writes.ts';
import { userOperations } from './operations.ts';
import { setPeopleOfNewDoctor, setPeopleOfReturnedDoctors } from './practice-users-changes.ts';
import { writePersonTask } from './practice-users-writing.ts';

export const users = defineFeature({
  operations: userOperations,
  outbox: [writePersonTask],
  hooks: [setPeopleOfNewDoctor],
  demo: { step: 'users', weight: 2, seed: seedDemo },
  changes: ['users'],
  start() {
    const doctors = practiceOf(heldDoctors());
    takeOverPersonWrites(doctors);
    linkPeople(doctors);
    setPeopleOfReturnedDoctors(heldDoctors());
  },
  extensions: [...leaveOut('secrets', 'users')],
});

declare module '../core/events.ts' {
  interface Changes {
    users: undefined;
  }
}

declare module '../core/data/hooks.ts' {
  interface Hooks {
    /** Somebody may sign in at a doctor from now on; `person` is the user's uuid. */
    'user-added': { doctor: DoctorCode; person: string };
    /** A practice user was removed from a doctor's database; `person` is the user's uuid. */
    'user-removed': { doctor: DoctorCode; person: string };
    /** What belonged to one person at a doctor now belongs to another. */
    'user-uuid-changed': { doctor: DoctorCode; from: string; to: string };
  }
}

declare module '../core/refusal.ts' {
  interface Refusals {
    users:
      | 'Password is required'
      | 'done_later'
      | 'not_done_everywhere'
      | 'password_blank'
      | 'password_in_use'
      | 'people_failed'
      | 'people_overlap'
      | 'person_is_admin'
      | 'person_not_found'
      | 'practice_changed'
      | 'practice_incomplete'
      | 'unknown_person';
  }
}
