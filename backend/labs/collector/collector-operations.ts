/*
 * Answers the calls that show and change what this computer collects and whether the delivery
 * program starts with the application. A change to the collection goes through `change`, which
 * stores it, asks for a round soon and answers with the fresh view, so the caller needs no second
 * request. The launch settings work alike, but without a round. Both views join the stored
 * settings with what the disk answers at that moment.
 */
import { providerCodesIn } from '#shared/labs/folders.ts';
import { day, flag, listOf, shortText } from '../../core/calls/fields.ts';
import { AWAKE_MS, isThere } from '../../core/files/disk-answers.ts';
import { operation } from '../../core/operation.ts';
import { desktop } from '../../core/processes/desktop.ts';
import { collectSoon, doctorsOfThisComputer, getLastRound } from './collector.ts';
import { getLabExchange, openExchangeForm } from './exchange.ts';
import { subFoldersOf } from './folders.ts';
import { getRegiboxLaunchConfig, setRegiboxLaunchConfig } from './launch.ts';
import {
  folderRow,
  getRegiboxConfig,
  type RegiboxConfig,
  regiboxOnThisProfile,
  setRegiboxConfig,
} from './settings.ts';

const needs = 'settings.access';

/** The settings of this computer's collector. A client answers them itself. */
export const collectorOperations = {
  'get-regibox-collection': operation('computer', {
    needs: 'start-page',
    reads: 'installation',
    run: collectionView,
  }),

  'set-regibox-collection': operation('computer', {
    needs,
    input: {
      enabled: flag.optional(),
      path: shortText.trim().optional(),
      startFrom: day.optional(),
      rows: listOf(folderRow, 200).optional(),
    },
    paths: [['path'], ['rows', '*', 'path']],
    run: change,
  }),

  'set-regibox-doctor-excluded': operation('computer', {
    needs,
    input: { code: shortText, excluded: flag },
    run({ code, excluded }) {
      // Takes the code out before it may be added again, so excluding a doctor twice leaves one
      // entry: with A and B stored, excluding B gives A, B once more, and including B gives A.
      const others = getRegiboxConfig().excluded.filter((each) => each !== code);
      return change({ excluded: excluded ? [...others, code] : others });
    },
  }),

  /** The paths of failed files may hold patients' names. */
  'get-regibox-last-round': operation('computer', { needs, reads: 'lab-collector', run: getLastRound }),

  'is-regibox-failing': operation('computer', {
    needs: 'start-page',
    reads: ['lab-collector', 'installation'],
    // With collecting switched off, problems left by the last round no longer count, and without a
    // last round the answer is false.
    run: () => getRegiboxConfig().enabled && Boolean(getLastRound()?.problems.length),
  }),

  'choose-regibox-folder': operation('desktop', { needs, run: () => desktop().dialogs.folder({}) }),

  'get-regibox-launch': operation('desktop', { needs: 'start-page', reads: 'installation', run: launchView }),

  'set-regibox-launch': operation('desktop', {
    needs,
    input: { enabled: flag.optional(), exePath: shortText.trim().optional() },
    run(changes) {
      // The stored values come first, so a change that holds only `enabled` keeps the path.
      setRegiboxLaunchConfig({ ...getRegiboxLaunchConfig(), ...changes });
      return launchView();
    },
  }),

  'get-regibox-exchange': operation('desktop', { needs: 'start-page', run: getLabExchange }),
  'open-regibox-exchange-form': operation('desktop', { needs: 'start-page', run: openExchangeForm }),
};

function change(changes: Partial<RegiboxConfig>) {
  setRegiboxConfig(changes);
  collectSoon();
  return collectionView();
}

async function collectionView() {
  const { enabled, path, startFrom, rows, excluded } = getRegiboxConfig();
  // A network folder that doesn't answer counts as not found.
  const names = (await isThere(path, AWAKE_MS)) ? await subFoldersOf(path).catch(() => null) : null;
  // A folder that bears the codes of two doctors is listed under both. If the main folder could
  // not be read, each doctor gets an empty list, and only `found` tells this from a folder without
  // matches.
  const doctors = doctorsOfThisComputer().map((code) => ({
    code,
    folders: names?.filter((name) => providerCodesIn(name).includes(code)) ?? [],
  }));
  // A name without any provider code is not reported. One that bears a code from here beside a
  // foreign one counts as ours.
  const isOthers = (name: string) =>
    providerCodesIn(name).length > 0 && !doctors.some(({ folders }) => folders.includes(name));
  const others = names?.filter(isOthers) ?? [];
  return {
    isAvailable: regiboxOnThisProfile(),
    enabled,
    path,
    startFrom,
    rows,
    excluded,
    found: names !== null,
    doctors,
    others,
  };
}

async function launchView() {
  const config = getRegiboxLaunchConfig();
  return { ...config, exeExists: await isThere(config.exePath), isAvailable: process.platform === 'win32' };
}
