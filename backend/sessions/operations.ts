import { isDemoDoctor } from '../core/data/demo-practice.ts';
import {
  getDoctorName,
  getIsClientWithNullForSetuppingProcess,
  getIsDemo,
  getIsFullWithNullForSetuppingProcess,
  getIsMulti,
  getIsServer,
  getLang,
  isDoctorArchived,
  knownDoctors,
} from '../core/data/installation.ts';
import { operation } from '../core/operation.ts';
import { isServiceClient } from '../core/processes/service-mode.ts';
import { version } from '../core/processes/version.ts';
import { isDutyDriveMissing } from '../db/data-folder.ts';
import { practicePeopleOperations } from './practice-people.ts';
import { sessionOf } from './sessions.ts';
import { signInOperations } from './sign-in.ts';
import { signedInPeopleOperations } from './signed-in-people.ts';

export { whoAmI } from './signed-in-people.ts';

export const sessionOperations = {
  ...signInOperations,
  ...signedInPeopleOperations,
  ...practicePeopleOperations,
  /** Everything that the window's shell needs to render. */
  'get-installation': operation('desktop', {
    needs: 'nothing',
    reads: ['installation', 'doctors', 'session'],
    run: (_, { window }) => {
      const { doctor, user, account, person } = sessionOf(window ?? '');
      const doctors = knownDoctors();
      const waitsForDutyDrive = isDutyDriveMissing();
      return {
        version,
        lang: getLang(),
        /** Null until the user has chosen this computer's role. */
        isClient: getIsClientWithNullForSetuppingProcess(),
        isServer: getIsServer() || isServiceClient(),
        /** This computer's practice server runs as a service, and the window is its client. */
        isServiceClient: isServiceClient(),
        isMulti: getIsMulti(),
        isFull: getIsFullWithNullForSetuppingProcess() ?? true,
        isDemo: getIsDemo(),
        waitsForDutyDrive,
        doctors: doctors.map((code) => ({
          codePrestataire: code,
          name: getDoctorName(code) ?? code,
          archived: isDoctorArchived(code),
          isDemo: getIsDemo() && isDemoDoctor(code),
        })),
        // The doctor may have been removed meanwhile.
        doctor: doctor && doctors.includes(doctor) && !waitsForDutyDrive ? doctor : null,
        user,
        /** Who typed his password in this window, also while no account is open. */
        person: person ?? null,
        /** Names the database in which the account is open, if known. */
        database: account?.installId ?? null,
      };
    },
  }),
};
