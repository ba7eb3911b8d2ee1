/*
 * Presents a doctor as a choice card, with his avatar, his name and a line made of his printed
 * provider code, the hint and the status. What it doesn't use itself goes on to ChoiceCard, which
 * puts the focus and click props on its button.
 */
import { ActionIcon, Tooltip } from '@mantine/core';
import { IconX } from '@tabler/icons-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { printedProviderCode } from '#shared/doctors/provider-code.ts';
import { PersonAvatar } from '../ui/person-avatar.tsx';
import classes from './choice-card.module.css';
import { ChoiceCard } from './choice-card.tsx';

interface Props {
  doctor: { codePrestataire: string; name: string };
  /**
   * Joined to the provider code with a dot between them; when it is missing, the code stands alone
   * without the separator.
   */
  hint?: string;
  /** Ends the line below his name. */
  status?: ReactNode;
  busy?: boolean;
  autoFocus?: boolean;
  onClick(): void;
  /** Takes the doctor off the list. */
  onForget?(): void;
}

export function DoctorCard({ doctor, hint, status, onForget, ...card }: Props) {
  const { t } = useTranslation();
  // Serves as both tooltip and aria-label, since the button shows only an icon.
  const forget = t('multiDb.forget', 'Retirer {{name}} de ce poste', { name: doctor.name });
  return (
    <ChoiceCard
      {...card}
      face={<PersonAvatar name={doctor.name} size={34} />}
      title={doctor.name}
      hint={
        <>
          {[printedProviderCode(doctor.codePrestataire), hint].filter(Boolean).join(' · ')}
          {status}
        </>
      }
      beside={
        onForget && (
          <Tooltip label={forget}>
            <ActionIcon className={classes.beside} aria-label={forget} onClick={onForget}>
              <IconX size={16} />
            </ActionIcon>
          </Tooltip>
        )
      }
    />
  );
}
