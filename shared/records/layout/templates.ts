/*
 * Builds the ready-made layouts from a few small helpers: `block` makes an item, `column` wraps
 * items, and the others fill in the options of one kind. Runs of blocks that several templates
 * have in common are built once and spread into their columns. That copies the list but not the
 * blocks, so a template's items must not be changed in place; the functions in resize.ts return
 * new objects instead.
 */
import type { PatientHeaderDisplay } from '../header-display.ts';
import type { HistoryActionsConfig } from './history-actions.ts';
import type { LayoutColumn, LayoutItem, LayoutUnit, PatientLayout } from './layout.ts';
import { GROWTH_CHART_KEYS, HEALTH_PARAMETERS, type MeasurementKey } from './vocabulary.ts';

/** A built-in layout to start from. */
export interface LayoutTemplate {
  id: 'classic' | 'dentists' | 'pediatric' | 'dietitian';
  /** Name and description are shown untranslated. */
  name: string;
  description: string;
  headerConfig: HeaderSwitches;
  /**
   * Only the dietitian template sets this.
   */
  historyActions?: HistoryActionsConfig;
  layout: PatientLayout;
}

export type HeaderSwitches = Pick<PatientHeaderDisplay, 'showTabs' | 'showAge' | 'showSex' | 'showMatricule'>;

/**
 * Widths are relative shares, so a template's columns may add up to less than 100, as 30 + 33 + 33
 * do in the classic one.
 */
const column = (width: number, ...items: LayoutItem[]): LayoutColumn => ({ items, width, unit: '%' });
/**
 * The options are spread last, so a `unit` among them replaces the "%".
 */
const block = (component: string, height: number, options?: Partial<LayoutItem>): LayoutItem => ({
  component,
  height,
  unit: '%',
  ...options,
});
const consultation = (type: number, height: number, unit: LayoutUnit = '%') =>
  block('consultationData', height, { type, unit });
const fixed = (type: number, height: number, unit: LayoutUnit = '%') =>
  block('fixedData', height, { type, unit });
/**
 * `flexShare` counts such a block as 0, so the height given here takes nothing from the shares of
 * its neighbours.
 */
const measures = (height: number, measurementKeys: MeasurementKey[]) =>
  block('consultationData', height, { type: HEALTH_PARAMETERS, measurementKeys });
const history = (height: number) =>
  block('historyList', height, { categories: 'Tout', showCategorySelect: true, defaultCategory: 'Tout' });

/**
 * Only the ratio matters: 10 to 30 gives the composer three quarters of the free height.
 */
const historyAndComposer = [history(10), block('historyComposer', 30)];
/**
 * The order of the ids is the order on the page, from top to bottom.
 */
const visit = [block('consultationNotes', 20), ...[2, 1, 3, 5].map((type) => consultation(type, 20))];
const fixedData = [1, 2, 3, 4].map((type) => fixed(type, 25));
const circulation: MeasurementKey[] = ['bloodPressureSystolic', 'bloodPressureDiastolic', 'pulse'];
const wholeHeader = { showTabs: true, showAge: true, showSex: true, showMatricule: true };

/**
 * In the middle column the five blocks of `visit` have 20 each and so a fifth of the free height;
 * the measures after them don't count.
 */
export const classicTemplate: LayoutTemplate = {
  id: 'classic',
  name: 'Default',
  description: 'Default 3-column layout',
  headerConfig: wholeHeader,
  layout: {
    columns: [
      column(30, ...historyAndComposer),
      column(33, ...visit, measures(20, ['height', 'weight', 'bmi', ...circulation])),
      column(33, ...fixedData),
    ],
  },
};

/**
 * The same first three groups as in the classic layout, without the measures, which leaves 16 of
 * 100 for the invoices.
 */
const dentistsTemplate: LayoutTemplate = {
  id: 'dentists',
  name: 'Dentists',
  description: 'Layout for dentists',
  headerConfig: { ...wholeHeader, showAge: false, showSex: false },
  layout: {
    columns: [
      column(28, ...historyAndComposer),
      column(28, ...visit),
      column(28, ...fixedData),
      column(16, block('invoices', 100)),
    ],
  },
};

/**
 * Blocks of 180 px keep their height, and the shares divide what remains: in the last column the
 * composer and the history split it 25 to 40.
 */
const pediatricTemplate: LayoutTemplate = {
  id: 'pediatric',
  name: 'Pediatric',
  description: 'Layout for pediatricians with growth curve component',
  headerConfig: wholeHeader,
  layout: {
    columns: [
      column(
        30,
        fixed(4, 180, 'px'),
        block('historyList', 20, {
          categories: ['consultation:3'],
          showCategorySelect: false,
          defaultCategory: 'consultation:3',
        }),
        block('growthCharts', 20, { charts: [...GROWTH_CHART_KEYS] }),
      ),
      column(
        30,
        fixed(1, 180, 'px'),
        block('consultationNotes', 20),
        consultation(1, 20),
        consultation(2, 30),
        measures(20, ['height', 'weight', 'headCircumference', 'bmi', ...circulation]),
        consultation(3, 30),
        consultation(5, 180, 'px'),
      ),
      column(30, fixed(3, 180, 'px'), block('historyComposer', 25), history(40), fixed(2, 180, 'px')),
    ],
  },
};

/** The templates that every doctor is offered. */
export const layoutTemplates: readonly LayoutTemplate[] = [
  classicTemplate,
  dentistsTemplate,
  pediatricTemplate,
];

/**
 * Exported by itself and not part of `layoutTemplates`, so code that offers it has to import it by
 * name. In the middle column the shares add up to 85 without the measures, which gives the weight
 * chart 30/85, about 35% of the free height.
 */
export const dietitianTemplate: LayoutTemplate = {
  id: 'dietitian',
  name: 'Dietitian',
  description: 'Layout for dietitians with CNS prescriptions',
  headerConfig: { ...wholeHeader, showSex: false },
  historyActions: {
    version: 2,
    showInMenu: ['clearInputs', 'toggleTemplates', 'addPrescriptionTemplate', 'certificatePresence'],
    showInPanel: ['text', 'letter'],
  },
  layout: {
    columns: [
      column(30, ...historyAndComposer),
      column(
        38,
        block('consultationNotes', 15),
        consultation(2, 20),
        consultation(5, 20),
        measures(15, ['weight', 'height', 'bmi', 'waistCircumference']),
        block('healthCharts', 30, { parameters: ['weight'] }),
      ),
      column(
        32,
        fixed(1, 15),
        ...[2, 3, 4].map((type) => fixed(type, 12)),
        fixed(6, 14),
        block('cnsOrdonnances', 35),
      ),
    ],
  },
};
