/*
 * Draws a small, non-interactive picture of the record page for a given layout. Hidden blocks and
 * the columns left empty by them are dropped first; the rest is laid out with flexbox. Pixel sizes
 * become percentages of an assumed page, and relative sizes become flex weights that divide what
 * remains. The optional header is filled with invented patients and follows the header switches.
 */
import { IconGenderFemale, IconGenderMale } from '@tabler/icons-react';
import type { CSSProperties } from 'react';
import { flexShare, type LayoutColumn, type LayoutItem } from '#shared/records/layout/layout.ts';
import type { HeaderSwitches } from '#shared/records/layout/templates.ts';
import classes from './preview.module.css';
import { describeItem, type LayoutVocabulary } from './vocabulary.ts';

/** The record page, in pixels, against which fixed sizes are scaled. */
const PAGE = { width: 1400, height: 800 };

/**
 * The second patient appears only with tabs switched on, to show that several can be open.
 */
const samplePatients = [
  { name: 'MULLER Anne', age: 46, Sex: IconGenderFemale, matricule: '1980 03 12 …' },
  { name: 'WEBER Paul', age: 8, Sex: IconGenderMale, matricule: '2018 07 24 …' },
];

interface Props {
  columns: readonly LayoutColumn[];
  /** It shrinks with its container, keeping these proportions. */
  width: number;
  height: number;
  /**
   * Left out where only the columns matter; no header is drawn then.
   */
  headerConfig?: HeaderSwitches;
  vocabulary: LayoutVocabulary;
}

/** A miniature of the record page in a layout. */
export function PatientLayoutPreview({ columns, width, height, headerConfig, vocabulary }: Props) {
  // Columns are filtered after their blocks, so a column with only hidden blocks takes up no room.
  const shown = columns
    .map((column) => ({
      ...column,
      items: column.items.filter(vocabulary.isShown),
    }))
    .filter(({ items }) => items.length > 0);
  // One fiftieth of the width, kept between 7 and 10 pixels: a width of 300 gives 6 and is raised
  // to 7, 400 gives 8, and 600 gives 12 and is cut to 10.
  const fontSize = Math.min(Math.max(width / 50, 7), 10);
  // A column of 350 px gets a basis of 100 * 350 / 1400 = 25 % and may shrink but not grow.
  // Columns in % start from zero and share the remaining width in proportion to their numbers.
  return (
    <div
      aria-hidden
      className={classes.preview}
      style={{ maxWidth: width, aspectRatio: width / height, fontSize }}
    >
      {headerConfig && <Header switches={headerConfig} vocabulary={vocabulary} />}
      <div className={classes.columns}>
        {shown.map(({ width, unit, items }, index) => (
          <div
            key={index}
            className={classes.column}
            style={{ flex: unit === 'px' ? `0 1 ${(100 * width) / PAGE.width}%` : `${width} 1 0` }}
          >
            <div className={classes.width}>
              {width} {unit}
            </div>
            {items.map((item, at) => {
              const { kind, name } = describeItem(item, vocabulary);
              return (
                <div key={at} className={classes.block} style={blockSize(item)}>
                  <b style={{ color: item.titleColor }}>{name ?? kind}</b>
                  {name && <span>{kind}</span>}
                </div>
              );
            })}
          </div>
        ))}
      </div>
    </div>
  );
}

/**
 * The same scheme for heights: 200 px becomes 100 * 200 / 800 = 25 %, and other blocks grow by
 * their flexShare.
 */
const blockSize = (item: LayoutItem): CSSProperties => ({
  flex: item.unit === 'px' ? `0 1 ${(100 * item.height) / PAGE.height}%` : `${flexShare(item)} 1 0`,
});

function Header({ switches, vocabulary: { t } }: { switches: HeaderSwitches; vocabulary: LayoutVocabulary }) {
  const { showTabs, showAge, showSex, showMatricule } = switches;
  // With everything switched off there is no header at all, rather than a bar with bare names.
  if (!(showTabs || showAge || showSex || showMatricule)) return null;
  return (
    <div className={classes.header} data-tabs={showTabs}>
      {samplePatients.slice(0, showTabs ? undefined : 1).map(({ name, age, Sex, matricule }) => (
        <div key={name}>
          <b>{name}</b>
          {showSex && <Sex size="1.2em" />}
          {showAge && <span>{t('patientLayoutBuilder.preview.age', '{{age}} ans', { age })}</span>}
          {showMatricule && <span>{matricule}</span>}
        </div>
      ))}
    </div>
  );
}
