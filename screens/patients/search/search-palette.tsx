import { getDefaultZIndex, Kbd, UnstyledButton } from '@mantine/core';
import { useHotkeys } from '@mantine/hooks';
import { IconSearch } from '@tabler/icons-react';
import { useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../../data/operations.ts';
import { awaitNextField } from '../../ui/pages/awaited-page.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { askAfter } from '../../ui/pages/leave-page.ts';
import { useOpenPatient } from '../current-patient.ts';
import { valuesFromSearch } from '../form/card-values.ts';
import { usePatientForm } from '../form/patient-form.tsx';
import { useHeaderDisplay } from '../open/patient-facts.tsx';
import { PatientFinder } from './patient-finder.tsx';
import classes from './search-palette.module.css';

/** Finds a patient from anywhere: a button in the header, and Ctrl+K. */
export function SearchPalette() {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const [opening, setOpening] = useState({ count: 0, zIndex: 0 });
  const openRecord = useOpenPatient();
  const { showTabs } = useHeaderDisplay();
  const openPatient = (patientId: number, typed?: string) =>
    openRecord(patientId, { inNewTab: showTabs, typed });
  const [form, openForm] = usePatientForm(openPatient);
  // An empty search warms up the doctors' search indexes.
  useAnswer('search-practice-patients', { q: '' });
  const open = () => {
    if (isOpen) return;
    awaitNextField();
    // Of equally high dialogs, the one that was mounted last covers the others.
    setOpening(({ count }) => ({ count: count + 1, zIndex: heightOfDialogs() }));
    setOpen(true);
  };
  const close = () => setOpen(false);
  useLayoutEffect(() => {
    if (!isOpen) return;
    const { promise, resolve } = Promise.withResolvers<void>();
    askAfter(promise);
    return resolve;
  }, [isOpen]);
  useHotkeys([['mod+K', open]], []);
  return (
    <>
      <UnstyledButton
        className={classes.button}
        onClick={open}
        // The button must not take the focus, or it would get it back from the record that was opened.
        onMouseDown={(event) => event.preventDefault()}
      >
        <IconSearch size={16} />
        <span>{t('patients.find', 'Rechercher un patient')}</span>
        <Kbd size="xs">{/Mac/.test(navigator.platform) ? '⌘ K' : t('patients.findKey', 'Ctrl K')}</Kbd>
      </UnstyledButton>
      <Dialog
        key={opening.count}
        zIndex={opening.zIndex}
        opened={isOpen}
        onClose={close}
        centered={false}
        yOffset="10vh"
        size="wide"
        padding="md"
        withCloseButton={false}
        closeOnClickOutside
        aria-label={t('patients.find', 'Rechercher un patient')}
      >
        <PatientFinder
          onFound={(patientId, { typed }) => {
            // Whoever is on screen already gets the focus back at once.
            flushSync(close);
            void openPatient(patientId, typed);
          }}
          onCreate={(typed) => {
            close();
            openForm({ values: valuesFromSearch(typed) });
          }}
          onEscape={close}
        />
      </Dialog>
      {form}
    </>
  );
}

const heightOfDialogs = (): number =>
  Math.max(
    getDefaultZIndex('modal'),
    ...Array.from(document.querySelectorAll('[aria-modal=true]'), (dialog) =>
      Number(getComputedStyle(dialog).getPropertyValue('--mb-z-index')),
    ),
  );
