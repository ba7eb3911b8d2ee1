/*
 * Draws doctors as a list of cards, each with a large button and, where the caller allows it, a
 * small one to take the doctor off. The cards hold no state and leave all actions to the caller.
 * DoctorCard renders a list item, so it belongs inside DoctorCards, which supplies the list.
 */
import { ActionIcon, Tooltip } from '@mantine/core';
import { IconChevronRight, IconX } from '@tabler/icons-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { printedProviderCode } from '#shared/doctors/provider-code.ts';
import { Face } from '../ui/face.tsx';
import classes from './doctor-card.module.css';

export function DoctorCards({ label, children }: { label?: string; children: ReactNode }) {
  return (
    <section>
      {label && <h2 className={classes.label}>{label}</h2>}
      <ul className={classes.cards}>{children}</ul>
    </section>
  );
}

interface Props {
  /**
   * The code may be empty; the card then shows no face.
   */
  doctor: { codePrestataire: string; name: string };
  hint?: string;
  busy?: boolean;
  autoFocus?: boolean;
  onClick(): void;
  /** Takes the doctor off the list. */
  onForget?(): void;
}

/**
 * The button to forget stands beside the card's button, not within it, as buttons can't be nested
 * and a click on it would also open the account. Empty parts of the small line are dropped
 * together with their separator.
 */
export function DoctorCard({ doctor, hint, busy, autoFocus, onClick, onForget }: Props) {
  const { t } = useTranslation();
  const forget = t('multiDb.forget', 'Retirer {{name}} de ce poste', { name: doctor.name });
  return (
    <li>
      {/* biome-ignore lint/a11y/noAutofocus: Enter opens the first account at once */}
      <button type="button" className={classes.card} autoFocus={autoFocus} aria-busy={busy} onClick={onClick}>
        {doctor.codePrestataire && <Face name={doctor.name} size={34} />}
        <span>
          {doctor.name}
          <small>{[printedProviderCode(doctor.codePrestataire), hint].filter(Boolean).join(' · ')}</small>
        </span>
        <IconChevronRight size={18} />
      </button>
      {onForget && (
        <Tooltip label={forget}>
          <ActionIcon aria-label={forget} onClick={onForget}>
            <IconX size={16} />
          </ActionIcon>
        </Tooltip>
      )}
    </li>
  );
}
