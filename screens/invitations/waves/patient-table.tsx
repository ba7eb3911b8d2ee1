/*
 * Draws the patient table so that a long list stays quick: a virtualizer picks the rows near the
 * visible part, and two empty rows take up the height of the rest. Row heights start as estimates
 * and are replaced by measured ones through the ref given to each row. The header and the rows
 * both depend on the view, so their columns have to change together. Skipping a single row goes
 * through the same callback as skipping many, with a list of one.
 */
import { useVirtualizer } from '@tanstack/react-virtual';
import { useLayoutEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { InvitePatient } from '#shared/invitations/people.ts';
import type { View } from './invite-texts.ts';
import type { PatientListProps } from './patient-list.tsx';
import { InvitePatientRow } from './patient-row.tsx';
import classes from './waves.module.css';

/** Only the rows in sight are drawn. */
export function InvitePatientTable({
  view,
  rows,
  list,
  onSkip,
  ...props
}: PatientListProps & {
  view: View;
  rows: readonly InvitePatient[];
  /** Identifies the list: it scrolls to its top when this changes. */
  list: string;
  onSkip(patients: readonly InvitePatient[], isSkipped: boolean): void;
}) {
  const { t } = useTranslation();
  const { channel } = props;
  const scroller = useRef<HTMLDivElement>(null);
  // The key holds the channel and the view besides the id, so the same patient in another tab gets
  // a new row and no leftover edit.
  const shown = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    // Rows in the fix view are taller because they hold a field and a line for the problem. This
    // is only the height assumed until a row is measured.
    estimateSize: () => (view === 'fix' ? 60 : 38),
    // A row keeps what is typed in it, also if its contact is corrected elsewhere.
    getItemKey: (at) => `${channel} ${view} ${rows[at]!.id}`,
    overscan: 6,
  });
  // Runs before the browser paints, so the new list doesn't flash at the old scroll position.
  // Saving a contact leaves list unchanged, and the position with it.
  useLayoutEffect(() => {
    scroller.current?.scrollTo({ top: 0 });
  }, [list]);
  const items = shown.getVirtualItems();
  // These two views have three columns, without the last visit; the others have four.
  const isHistory = view === 'invited' || view === 'app';
  // The spacer rows keep the scrollbar true. With 1000 rows of 38 pixels and rows 100 to 120
  // drawn, the upper one is 3800 high and the lower one 38000 − 4598 = 33402.
  return (
    <div ref={scroller} className={classes.rows}>
      <table
        className={classes.table}
        aria-label={t('practicePatients.title', 'Patients')}
        aria-rowcount={rows.length + 1}
      >
        <thead>
          <tr aria-rowindex={1}>
            <th scope="col">{t('invitePatients.name', 'Nom')}</th>
            {!isHistory && (
              <th scope="col" className={classes.visit}>
                {t('invitePatients.lastVisit', 'Vu le')} ↓
              </th>
            )}
            <th scope="col">
              {channel === 'email'
                ? t('invitePatients.email', 'Adresse e-mail')
                : t('invitePatients.phone', 'Téléphone')}
            </th>
            {isHistory ? (
              <th scope="col">{t('invitePatients.status', 'Statut')}</th>
            ) : (
              <td className={classes.tools} />
            )}
          </tr>
        </thead>
        <tbody>
          <tr aria-hidden style={{ height: items[0]?.start ?? 0 }} />
          {items.map(({ index: at, key }) => (
            <InvitePatientRow
              key={key}
              {...props}
              view={view}
              patient={rows[at]!}
              at={at}
              ref={shown.measureElement}
              onSkip={(isSkipped) => onSkip([rows[at]!], isSkipped)}
            />
          ))}
          <tr aria-hidden style={{ height: shown.getTotalSize() - (items.at(-1)?.end ?? 0) }} />
          {rows.length === 0 && (
            <tr>
              <td colSpan={4} className={classes.none}>
                {t('inviteWave.noPatients', 'Personne ici.')}
              </td>
            </tr>
          )}
        </tbody>
      </table>
    </div>
  );
}
