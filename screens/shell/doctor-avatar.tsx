/*
 * Draws the open account's face and name in the rail. Where the installation has several doctors,
 * it is a link to the page for changing accounts; otherwise it is plain content with the same
 * tooltip.
 */
import { Tooltip, VisuallyHidden } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import type { AnswerOf } from '../data/operations.ts';
import { PersonAvatar, withoutTitle } from '../ui/person-avatar.tsx';
import { useInstallation } from './context.ts';
import { openDoctorOf } from './page.ts';
import classes from './rail.module.css';

/** Whose account is open; leads to the others of the practice. */
export function DoctorAvatar({ look }: { look: AnswerOf<'get-navbar-personalization'> }) {
  const { t } = useTranslation();
  const installation = useInstallation();
  const record = openDoctorOf(installation);
  // The chosen display name wins over the doctor's record, whose title is dropped. Without a
  // record this ends as an empty name.
  const name = look.displayName || withoutTitle(record?.name ?? '');
  // A photo alone is enough to draw the entry.
  if (!name && !look.avatarPhoto) return null;
  // Uses the record's full name, so the tooltip still identifies the account behind a display
  // name.
  const account = t('rail.account', 'Compte : {{name}}', { name: record?.name });
  const face = (
    <>
      <span className={classes.caption}>{t('rail.doctor', 'Médecin')}</span>
      <PersonAvatar photo={look.avatarPhoto} name={name} size={34} />
      <span className={classes.name}>{name}</span>
    </>
  );
  return (
    <Tooltip label={account} position="right">
      {installation.isMulti ? (
        <Link to="/leave" className={classes.entry}>
          {face}
          <VisuallyHidden>{t('rail.switchDoctor', 'Changer de compte')}</VisuallyHidden>
        </Link>
      ) : (
        <div className={classes.entry}>{face}</div>
      )}
    </Tooltip>
  );
}
