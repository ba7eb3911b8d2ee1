/*
 * Lets the windows work with the imaging programs installed beside them: read and change their
 * settings, probe what is there, hand a patient over and manage the DS-Win button. Opening a
 * patient goes through a table with one opener per program. The two VDDS programs can refuse a
 * patient after the operation has already answered, so such a failure travels to the windows as a
 * separate message. A map in memory remembers the last opening per program and absorbs double
 * clicks.
 */
import { z } from 'zod';
import { type ImagingLinkResult, type ImagingProgram, imagingProgramKeys } from '#shared/imaging/programs.ts';
import { shortText } from '../../core/calls/fields.ts';
import { operation } from '../../core/operation.ts';
import { desktop } from '../../core/processes/desktop.ts';
import { changeProgram, getImagingLinkConfig, programFields } from './config.ts';
import { openDswin, probeDswin } from './dswin.ts';
import { readButtonStatus, registerButton, removeButton } from './dswin-button.ts';
import { type ImagingPatient, patientField } from './patient.ts';
import { takePatientRequest } from './patient-request.ts';
import { openInSidexis, probeSidexis } from './sidexis.ts';
import { openThroughVdds } from './vdds.ts';
import { detectVddsPrograms } from './vdds-registry.ts';

const needs = 'settings.access';
const program = z.enum(imagingProgramKeys);

/** How each program is shown a patient. */
const openers: Record<ImagingProgram, (patient: ImagingPatient) => Promise<ImagingLinkResult>> = {
  dbswin: (patient) => openThroughVdds('dbswin', patient, tellLater('dbswin')),
  vistasoft: (patient) => openThroughVdds('vistasoft', patient, tellLater('vistasoft')),
  sidexis: openInSidexis,
  dswin: openDswin,
};

/**
 * Declared below the table that uses it, which works because the functions there read it when a
 * patient is opened, not while the module loads.
 */
const tellLater = (of: ImagingProgram) => (failure: ImagingLinkResult) =>
  desktop().send('all', 'imaging-link-result', { program: of, ...failure });

/** A double click opens a patient once. */
const DOUBLE_CLICK_MS = 2000;
const lastOpened = new Map<ImagingProgram, { patient: ImagingPatient['id']; at: number }>();

/** They concern the programs beside this window, also on a client. */
export const programOperations = {
  'get-imaging-programs': operation('desktop', {
    needs: 'start-page',
    reads: 'installation',
    run: () => ({ ...getImagingLinkConfig(), isWindows: process.platform === 'win32' }),
  }),

  'set-imaging-program': operation('desktop', {
    needs,
    input: { program, ...z.object(programFields).partial().shape },
    // Fields left undefined are dropped, so they are not handed on as changes. An empty string
    // passes the filter and can therefore clear a path.
    run({ program, ...changes }) {
      const given = Object.entries(changes).filter(([, value]) => value !== undefined);
      changeProgram(program, Object.fromEntries(given));
    },
  }),

  'open-in-imaging-program': operation('desktop', {
    needs: 'patients.profile',
    input: { program, patient: patientField },
    async run({ program, patient }): Promise<ImagingLinkResult> {
      const last = lastOpened.get(program);
      // The same patient in the same program within 2000 ms is answered with ok and nothing is
      // started. Another patient, or another program, goes through at once.
      if (last?.patient === patient.id && Date.now() - last.at < DOUBLE_CLICK_MS) return { ok: true };
      // Set before the await, so that a second click finds the entry while the first is still
      // being worked on.
      lastOpened.set(program, { patient: patient.id, at: Date.now() });
      const result = await openers[program](patient);
      // A failed opening is forgotten, so the user can try again without waiting out the two
      // seconds.
      if (!result.ok) lastOpened.delete(program);
      return result;
    },
  }),

  /** What this computer offers to each of them. */
  'probe-imaging-programs': operation('desktop', {
    needs,
    reads: 'installation',
    async run() {
      const { vddsIniPath, programs } = getImagingLinkConfig();
      return {
        vdds: await detectVddsPrograms(vddsIniPath),
        sidexis: await probeSidexis(programs.sidexis),
        dswin: await probeDswin(programs.dswin.exePath),
      };
    },
  }),

  'take-patient-request': operation('desktop', { needs: 'patients.profile', run: takePatientRequest }),

  'get-dswin-button': operation('desktop', { needs, reads: 'installation', run: readButtonStatus }),
  'register-dswin-button': operation('desktop', { needs, run: registerButton }),
  'remove-dswin-button': operation('desktop', { needs, run: removeButton }),

  'show-imaging-file': operation('desktop', {
    needs,
    input: { path: shortText.min(1) },
    // A rejected showInFolder becomes the answer false, so the caller gets a yes or no.
    run: ({ path }) =>
      desktop()
        .shell.showInFolder(path)
        .then(
          () => true,
          () => false,
        ),
  }),
};
