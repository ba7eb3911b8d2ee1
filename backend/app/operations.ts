import { languages } from '#shared/languages.ts';
import { isDemoDoctor } from '../core/demo-practice.ts';
import { filled, flag, oneOf } from '../core/fields.ts';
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
  setIsClient,
  setIsMulti,
  setLang,
} from '../core/installation.ts';
import { operation } from '../core/operation.ts';
import { version } from '../core/version.ts';
import { cancelWork, workState } from '../core/work.ts';
import { errorReportsOperations } from './error-reports.ts';
import { esanteSignInOperations } from './esante-sign-in.ts';
import { interfaceSettingsOperations } from './interface-settings.ts';
import { practicePeopleOperations } from './practice-people.ts';
import { serverConnectionOperations } from './server-connection.ts';
import { sessionOf } from './sessions.ts';
import { signInOperations } from './sign-in.ts';
import { signedInPeopleOperations } from './signed-in-people.ts';
import { thisComputerOperations } from './this-computer.ts';

export const appOperations = {
  ...signInOperations,
  ...signedInPeopleOperations,
  ...practicePeopleOperations,
  ...interfaceSettingsOperations,
  ...serverConnectionOperations,
  ...thisComputerOperations,
  ...esanteSignInOperations,
  ...errorReportsOperations,
  /** All that the frame of a window is drawn from. */
  'get-installation': operation('here', {
    reads: ['installation', 'doctors', 'session'],
    run: (_, { window }) => {
      const { doctor, user } = sessionOf(window ?? '');
      const doctors = knownDoctors();
      return {
        version,
        lang: getLang(),
        /** Nothing until the person has chosen how this computer is used. */
        isClient: getIsClientWithNullForSetuppingProcess(),
        isServer: getIsServer(),
        isMulti: getIsMulti(),
        isFull: getIsFullWithNullForSetuppingProcess() ?? true,
        isDemo: getIsDemo(),
        doctors: doctors.map((code) => ({
          codePrestataire: code,
          name: getDoctorName(code) ?? code,
          archived: isDoctorArchived(code),
          isDemo: getIsDemo() && isDemoDoctor(code),
        })),
        // Somebody may have taken him off the practice meanwhile.
        doctor: doctor && doctors.includes(doctor) ? doctor : null,
        user,
      };
    },
  }),
  'get-work': operation('GET work', {
    input: { key: filled },
    reads: 'work',
    run: ({ key }, { doctorIfAny }) => workState(key, doctorIfAny),
  }),
  'cancel-work': operation('DELETE work', {
    input: { key: filled },
    run: ({ key }, { doctorIfAny }) => cancelWork(key, doctorIfAny),
  }),
  'get-lang': operation('here', { reads: 'installation', run: () => getLang() }),
  'set-lang': operation('here', { input: { lang: oneOf(...languages) }, run: ({ lang }) => setLang(lang) }),
  'delete-lang': operation('here', { run: () => setLang(null) }),
  /** A new installation always keeps one database for each doctor. */
  'choose-role': operation('here', {
    input: { isClient: flag },
    run: ({ isClient }) => {
      setIsMulti(true);
      setIsClient(isClient);
    },
  }),
};
