import type { TFunction } from 'i18next';
import { useTranslation } from 'react-i18next';
import { type ImagingProgram, imagingPrograms } from '#shared/imaging/programs.ts';
import type { AnswerOf } from '../../data/operations.ts';

type Settings = AnswerOf<'get-imaging-programs'>['programs'][ImagingProgram];
type Probe = AnswerOf<'probe-imaging-programs'>;

interface Status {
  text: string;
  isFine: boolean;
  /** A file whose folder can be opened. */
  path?: string;
}

/** What this computer offers to a program, or null while that isn't known. */
export function useStatus(
  program: ImagingProgram,
  settings: Settings,
  probe: Probe | undefined,
): Status | null {
  const { t } = useTranslation();
  if (!probe) return null;
  if (program === 'sidexis') return sidexisStatus(t, probe.sidexis);
  if (program === 'dswin') return dswinStatus(t, probe.dswin);
  return settings.vddsImportExe ? null : vddsStatus(t, program, settings, probe.vdds);
}

function sidexisStatus(t: TFunction, sidexis: Probe['sidexis']): Status {
  const { mailboxPath, mailboxSource, mailboxExists, sifiledbPath: path } = sidexis;
  if (!mailboxPath)
    return {
      ...{ path, isFine: false },
      text: t(
        'imagingLink.sidexisNotDetected',
        'Sidexis introuvable : indiquez le chemin de sidexis.exe (sifiledb.ini doit se trouver à côté).',
      ),
    };
  const isFine = mailboxSource === 'config' || mailboxExists;
  const text = isFine
    ? t('imagingLink.sidexisMailboxFound', 'Boîte d’échange : {{path}}', { path: mailboxPath })
    : t('imagingLink.sidexisMailboxMissing', 'Boîte d’échange inaccessible : {{path}}', {
        path: mailboxPath,
      });
  return { path, isFine, text };
}

function dswinStatus(t: TFunction, dswin: Probe['dswin']): Status | null {
  const { canFindWindows, running, runningExePath, exePath, exeExists } = dswin;
  if (!canFindWindows) return null;
  if (running)
    return {
      isFine: true,
      text: t('imagingLink.dswinRunning', 'DS-Win est ouvert sur ce poste : {{path}}', {
        path: runningExePath,
      }),
    };
  return {
    isFine: exeExists,
    text: exeExists
      ? t('imagingLink.dswinExeFound', 'DS-Win est fermé ; le clic démarrera {{path}}', { path: exePath })
      : t(
          'imagingLink.dswinNotFound',
          'DS-Win est fermé et DSWIN.EXE est introuvable : ouvrez DS-Win ou indiquez son chemin.',
        ),
  };
}

function vddsStatus(t: TFunction, program: ImagingProgram, settings: Settings, vdds: Probe['vdds']): Status {
  const { iniPath: path, iniExists, bvs } = vdds;
  if (!iniExists)
    return {
      isFine: false,
      text: t(
        'imagingLink.vddsIniMissing',
        'VDDS_MMI.INI est introuvable ({{path}}) : {{program}} est-il installé ?',
        {
          path,
          program: imagingPrograms[program].label,
        },
      ),
    };
  const chosen = settings.vddsBvsSection.toLowerCase();
  const found = bvs.find(({ section, matchedPrograms }) =>
    chosen ? section.toLowerCase() === chosen : matchedPrograms.some((each) => each === program),
  );
  if (!found)
    return {
      ...{ path, isFine: false },
      text: t(
        'imagingLink.bvsNotFound',
        'Absent de VDDS_MMI.INI : le programme est-il installé sur ce poste ?',
      ),
    };
  const { section, patdatimport: exe, importExeExists: isFine } = found;
  const text = isFine
    ? t('imagingLink.bvsFound', 'Trouvé : {{section}} → {{exe}}', { section, exe })
    : t('imagingLink.bvsExeMissing', 'Inscrit sous {{section}}, mais le module manque : {{exe}}', {
        section,
        exe,
      });
  return { path, isFine, text };
}

/** What the page explains about each program. */
export function useProgramTexts(): Record<
  ImagingProgram,
  { versions: string; flow: string; exeLabel?: string; exeExample?: string }
> {
  const { t } = useTranslation();
  const vdds = t(
    'imagingLink.flowVdds',
    'Au clic, Vuzo remet le patient au programme par l’interface VDDS-media ; il y est créé s’il n’y existe pas. Avant tout changement de VDDS_MMI.INI, une copie est gardée.',
  );
  return {
    dbswin: {
      versions: t('imagingLink.versionsDbswin', 'DBSWIN 5.x : en général, rien à régler dans DBSWIN.'),
      flow: vdds,
    },
    vistasoft: {
      versions: t(
        'imagingLink.versionsVistasoft',
        'VistaSoft 2 et 3 : activez VDDS sous Configuration → Interfaces → VDDS.',
      ),
      flow: vdds,
    },
    sidexis: {
      versions: t(
        'imagingLink.versionsSidexis',
        'Sidexis XG et Sidexis 4 : dans Sidexis 4, activez d’abord la boîte d’échange SLIDA.',
      ),
      flow: t(
        'imagingLink.flowSidexis',
        'Au clic, une demande de recherche est déposée et Sidexis démarre ; il ouvre le patient s’il le trouve, et rien n’y est créé ni changé.',
      ),
      exeLabel: t('imagingLink.sidexisExe', 'Chemin de sidexis.exe ou Sidexis4.exe'),
      exeExample: 'C:\\Program Files\\Sirona\\SIDEXIS4\\Sidexis4.exe',
    },
    dswin: {
      versions: t(
        'imagingLink.versionsDswin',
        'DS-Win ne laisse aucun programme y ouvrir un patient : l’icône l’amène au premier plan et copie « Nom,P ».',
      ),
      flow: t(
        'imagingLink.flowDswin',
        'Dans DS-Win, ouvrez Patient → Patientenauswahl et collez avec Ctrl+V. Rien n’est écrit dans ses fichiers.',
      ),
      exeLabel: t('imagingLink.dswinExe', 'Chemin de DSWIN.EXE'),
      exeExample: 'F:\\TDAMP\\DS\\DSWIN.EXE',
    },
  };
}
