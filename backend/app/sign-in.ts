/*
 * Turns a doctor's code and a password into the session of the calling window, or clears that
 * session. The session is set only after the code has parsed and any needed password has fitted,
 * so a refused attempt leaves the window's earlier session as it was.
 */
import { DoctorCode } from '../core/doctor-code.ts';
import { filled } from '../core/fields.ts';
import { operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { findUserByPassword, hasUsers, requestUserOf } from '../users/users.ts';
import { setSession } from './sessions.ts';

/** How a window comes to a doctor's data, and leaves them. */
export const signInOperations = {
  'open-doctor': operation('here', {
    input: { doctor: filled, password: filled.optional() },
    run: async ({ doctor: text, password = null }, { window }) => {
      const doctor = DoctorCode.parse(text) ?? refuse('no_doctor');
      const db = databaseOf(doctor);
      let user = null;
      // A doctor without users opens without a password, and the session's user stays null.
      if (hasUsers(db)) {
        if (!password) refuse('missing_user_password');
        user = (await findUserByPassword(db, password)) ?? refuse('invalid_user_password');
      }
      setSession(window ?? '', { doctor, user: user && requestUserOf(user), password });
    },
  }),
  'leave-doctor': operation('here', { run: (_, { window }) => setSession(window ?? '', null) }),
};
