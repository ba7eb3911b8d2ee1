/*
 * Shows the open account's picture and short name in the rail. It joins the saved look with the
 * doctor's record from the installation, and is a link only where isMulti is set.
 */
import { Avatar, Tooltip } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import type { AnswerOf } from '../ui/data.ts';
import { useInstallation } from './context.ts';
import classes from './rail.module.css';

/** Whose account is open; leads to the others of the practice. */
export function DoctorAvatar({ look }: { look: AnswerOf<'get-navbar-personalization'> }) {
  const { t } = useTranslation();
  const { doctor, doctors, isMulti } = useInstallation();
  const record = doctors.find(({ codePrestataire }) => codePrestataire === doctor);
  // The display name wins over the recorded name. "Docteur Anne Muster" becomes "Anne Muster" in
  // the tooltip and "Muster" under the picture.
  const name = look.displayName || withoutTitle(record?.name ?? '');
  if (!name && !look.avatarPhoto) return null;
  const face = (
    <>
      <Avatar src={look.avatarPhoto || null} name={name} size={34} color="petrol" alt="" />
      <span className={classes.name}>{look.displayName || name.split(' ').at(-1)}</span>
    </>
  );
  return (
    <Tooltip label={name} position="right">
      {isMulti ? (
        <Link to="/leave" className={classes.entry} aria-label={t('rail.switchDoctor', 'Changer de compte')}>
          {face}
        </Link>
      ) : (
        <div className={classes.entry}>{face}</div>
      )}
    </Tooltip>
  );
}

/**
 * Removes one leading title in any case, and only if a space follows, so "Drouet" stays whole.
 */
export const withoutTitle = (name: string) => name.replace(/^(mme|monsieur|dentiste|docteur|dr\.?)\s+/i, '');
