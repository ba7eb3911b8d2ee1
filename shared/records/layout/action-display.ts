import { isObject } from '../../json.ts';
import { positivePixelNumber } from './stored-values.ts';

export type DisplayMode = 'panel' | 'modal';

/** How a doctor's record forms open. It is stored flat: one entry per display key, beside `panelWidths`. */
export type HistoryActionDisplayConfig = Record<string, unknown>;

export const MIN_PANEL_WIDTH = 320;
export const MAX_PANEL_WIDTH = 550;

export interface DisplayedForm {
  displayKey: string;
  /** The default is "panel". */
  defaultMode?: DisplayMode;
  /** It serves the record beside it, so it can't be a dialog. */
  isAlwaysPanel?: boolean;
  /** In pixels. The default is the narrowest panel. */
  defaultWidth?: number | ((formType: string) => number);
}

/** Returns the doctor's choice for a form, or its default. A width stored inside a mode's entry is ignored. */
export function displayOf(config: HistoryActionDisplayConfig, form: DisplayedForm, formType = '') {
  const { displayKey, defaultMode = 'panel', defaultWidth = MIN_PANEL_WIDTH } = form;
  const entry = config[displayKey];
  const isModal = !form.isAlwaysPanel && (isObject(entry) ? entry.mode : entry) === 'modal';
  const mode: DisplayMode = entry ? (isModal ? 'modal' : 'panel') : defaultMode;
  const width =
    positivePixelNumber(widthsOf(config)[panelKey(form, formType)]) ??
    (typeof defaultWidth === 'number' ? defaultWidth : defaultWidth(formType));
  return { mode, width: clampPanelWidth(width) };
}

export const withMode = (config: HistoryActionDisplayConfig, form: DisplayedForm, mode: DisplayMode) => ({
  ...config,
  [form.displayKey]: { mode },
});

/** Pass null to go back to the default width. */
export function withPanelWidth(
  config: HistoryActionDisplayConfig,
  form: DisplayedForm,
  formType: string,
  width: number | null,
): HistoryActionDisplayConfig {
  const key = panelKey(form, formType);
  const { [key]: _, ...others } = widthsOf(config);
  return { ...config, panelWidths: width === null ? others : { ...others, [key]: width } };
}

export const clampPanelWidth = (width: number): number =>
  Math.round(Math.min(MAX_PANEL_WIDTH, Math.max(MIN_PANEL_WIDTH, width)));

/** Each type of a form keeps its own width. */
const panelKey = ({ displayKey }: DisplayedForm, formType: string) =>
  formType ? `${displayKey}:${formType}` : displayKey;

const widthsOf = ({ panelWidths }: HistoryActionDisplayConfig) => (isObject(panelWidths) ? panelWidths : {});

/** The zoom of the eHealth portals' pages, in per cent. */
export function esanteZoomOf({ esanteZoom }: HistoryActionDisplayConfig): number {
  const zoom = Number(esanteZoom ?? 100);
  return Number.isFinite(zoom) ? Math.round(Math.min(150, Math.max(50, zoom))) : 100;
}
