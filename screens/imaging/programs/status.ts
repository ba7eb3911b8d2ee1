/*
 * Turns the back end's probe of this computer into a translated line and a fine-or-not flag for
 * one imaging program, and supplies the longer explanations for all of them. `useStatus` chooses
 * among three status functions by program; 'sidexis' and 'dswin' have their own, the others share
 * `vddsStatus`. Where something must exist before the next thing can be looked up, it is checked
 * first, and the first gap decides the text. A null status means that there is nothing to report,
 * which is different from a status that isn't fine.
 */
import type { TFunction } from 'i18next';
import { useTranslation } from 'react-i18next';
import type { ImagingProgram } from '#shared/imaging/programs.ts';
import type { AnswerOf } from '../../data/operations.ts';

/**
 * Both types are derived from the back end's answers, so a changed answer shows up here as a type
 * error.
 */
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
  // Without an answer from the probe, any text would claim something that hasn't been checked.
  if (!probe) return null;
  if (program === 'sidexis') return sidexisStatus(t, probe.sidexis);
  if (program === 'dswin') return dswinStatus(t, probe.dswin);
  // `vddsStatus` reports only on what the INI file lists. When `vddsImportExe` is set, that says
  // nothing about the module in the setting, so no status is given.
  return settings.vddsImportExe ? null : vddsStatus(t, program, settings, probe.vdds);
}

function sidexisStatus(t: TFunction, sidexis: Probe['sidexis']): Status {
  // The path of sifiledb.ini is the one returned as `path`, so its folder is what can be opened,
  // even though the text names the mailbox.
  const { mailboxPath, mailboxSource, mailboxExists, sifiledbPath: path } = sidexis;
  if (!mailboxPath)
    return {
      ...{ path, isFine: false },
      text: t(
        'imagingLink.sidexisNotDetected',
        'Sidexis introuvable : indiquez le chemin de sidexis.exe (sifiledb.ini doit se trouver à côté).',
      ),
    };
  // A mailbox whose source is 'config' counts as fine even if `mailboxExists` is false. From any
  // other source it must exist: not 'config' and not there gives the "inaccessible" text.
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
  // If windows can't be looked for, neither "open" nor "closed" could be stated truthfully.
  if (!canFindWindows) return null;
  // This comes before the check of the executable: a program that is already open is fine even
  // when `exeExists` is false, because it needn't be started.
  if (running)
    return {
      isFine: true,
      text: t('imagingLink.dswinRunning', 'DS-Win est ouvert sur ce poste : {{path}}', {
        path: runningExePath,
      }),
    };
  // When the program is closed, the click has to start it, so everything depends on whether the
  // executable exists. No `path` is returned in any of these cases.
  return {
    isFine: exeExists,
    text: exeExists
      ? t('imagingLink.dswinExeFound', 'DS-Win est fermé ; le clic démarrera {{path}}', { path: exePath })
      : t(
          'imagingLink.dswinNotFound',
          'DS-Win est fermé et DSWIN.EXE est introuvable : ouvrez DS-Win ou indiquez le chemin de DSWIN.EXE (en général X:\\TDAMP\\DS\\DSWIN.EXE).',
        ),
  };
}

/**
 * Three things must hold in turn: the INI file exists, it has a section for the program, and the
 * module named in that section exists.
 */
function vddsStatus(t: TFunction, program: ImagingProgram, settings: Settings, vdds: Probe['vdds']): Status {
  const { iniPath: path, iniExists, bvs } = vdds;
  // The path appears only in the text. It isn't returned as `path`, which stands for a file whose
  // folder can be opened, and this file doesn't exist.
  if (!iniExists)
    return {
      isFine: false,
      text: t(
        'imagingLink.vddsIniMissing',
        'VDDS_MMI.INI est introuvable ({{path}}) : le programme est-il installé sur ce poste ?',
        { path },
      ),
    };
  // Section names are compared without regard to case, so a setting of "Xray1" finds [XRAY1]. An
  // empty setting means that no section was chosen.
  const chosen = settings.vddsBvsSection.toLowerCase();
  // A chosen section is the only one accepted: if it isn't listed, there is no fallback to
  // `matchedPrograms`. Without a choice, the first section that the probe matched to this program
  // wins.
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
  // A section alone isn't enough, because a program may be registered while its module is gone.
  // `importExeExists` therefore decides `isFine`, and the INI file's path is returned in both
  // cases.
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
  // Shared by the two programs that are reached through the INI file, so that their explanations
  // can't drift apart.
  const vdds = t(
    'imagingLink.flowVdds',
    'Vuzo lit dans VDDS_MMI.INI (section [BVS]) le module par lequel le programme reçoit un patient. Au clic, Vuzo s’inscrit une seule fois dans ce fichier comme PVS « VENDALISS », écrit un fichier temporaire vendaliss_vdds_*.ini dans %TEMP% (supprimé après la remise) et appelle le module : le programme démarre et ouvre le patient, en le créant d’abord s’il n’y est pas encore. Avant toute modification de VDDS_MMI.INI, la version précédente est gardée à côté sous le nom VDDS_MMI.INI.vendaliss.bak ou, si Windows n’y permet pas de créer un fichier (sans droits d’administrateur), dans le dossier imaging-link-backups du profil de Vuzo.',
  );
  // The return type demands an entry for each `ImagingProgram`, so a new program doesn't compile
  // until it is explained here. `exeLabel` and `exeExample` are given only for 'sidexis' and
  // 'dswin'.
  return {
    dbswin: {
      versions: t(
        'imagingLink.versionsDbswin',
        'Fonctionne avec DBSWIN (versions 5.x actuelles) : l’interface VDDS-media fait partie de l’installation standard, en général rien à régler dans DBSWIN.',
      ),
      flow: vdds,
    },
    vistasoft: {
      versions: t(
        'imagingLink.versionsVistasoft',
        'Fonctionne avec VistaSoft 2 et 3 (p. ex. 2.4.x). VDDS doit y être activé : Configuration → Interfaces → VDDS.',
      ),
      flow: vdds,
    },
    sidexis: {
      versions: t(
        'imagingLink.versionsSidexis',
        'Fonctionne avec Sidexis XG et Sidexis 4. Dans Sidexis 4, activez d’abord la boîte d’échange SLIDA.',
      ),
      flow: t(
        'imagingLink.flowSidexis',
        'Vuzo lit l’emplacement de la boîte d’échange dans sifiledb.ini, à côté de sidexis.exe ([FromStation0] → File, en général siomin.sdx). Au clic, une demande de recherche (nom, prénom, date de naissance) y est déposée et Sidexis démarre : s’il trouve le patient, il l’ouvre ; sinon, rien ne se passe. Rien n’est jamais créé ni changé dans la base de Sidexis. Avant toute modification de sifiledb.ini, la version précédente est gardée à côté sous le nom sifiledb.ini.vendaliss.bak ou, si Windows n’y permet pas de créer un fichier (sans droits d’administrateur), dans le dossier imaging-link-backups du profil de Vuzo.',
      ),
      exeLabel: t('imagingLink.sidexisExe', 'Chemin de sidexis.exe ou Sidexis4.exe'),
      exeExample: 'C:\\Program Files\\Sirona\\SIDEXIS4\\Sidexis4.exe',
    },
    dswin: {
      versions: t(
        'imagingLink.versionsDswin',
        'DS-Win (le logiciel de cabinet de Dampsoft) n’a pas d’interface par laquelle un autre programme pourrait y ouvrir un patient. L’icône l’amène donc au premier plan et met « Nom,P » dans le presse-papiers (nom, virgule, initiale du prénom : la forme que DS-Win cherche) ; dans DS-Win, ouvrez Patient → Patientenauswahl et collez avec Ctrl+V.',
      ),
      flow: t(
        'imagingLink.flowDswin',
        'Au clic, Vuzo cherche la fenêtre ouverte de DS-Win (DSWIN.EXE) sur ce poste et l’amène au premier plan ; si DS-Win est fermé, il démarre DSWIN.EXE par le chemin ci-dessous. Sans chemin, c’est C:\\TDAMP\\DS\\DSWIN.EXE ; la première fois que DS-Win est trouvé ouvert, son chemin est rempli. Rien n’est tapé dans DS-Win et rien n’est écrit dans ses fichiers.',
      ),
      exeLabel: t('imagingLink.dswinExe', 'Chemin de DSWIN.EXE'),
      exeExample: 'F:\\TDAMP\\DS\\DSWIN.EXE',
    },
  };
}
