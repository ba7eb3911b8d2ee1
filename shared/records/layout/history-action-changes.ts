import {
  defaultHistoryActions,
  type HistoryActionsConfig,
  iconActions,
  shownComposerTabs,
} from './history-actions.ts';

/** Where an action is offered: in the menu, as an icon, or nowhere. */
export type ActionZone = 'menu' | 'icon' | 'off';

/** Moves an action to a zone, in front of the action `before`, or to the zone's end. The tabs are untouched. */
export function moveHistoryAction(
  config: HistoryActionsConfig,
  key: string,
  zone: ActionZone,
  before?: string,
): HistoryActionsConfig {
  if (key === before) return config;
  const arrange = (keys: string[], own: ActionZone) => {
    const others = keys.filter((each) => each !== key);
    const index = others.indexOf(before ?? '');
    return own === zone ? others.toSpliced(index < 0 ? others.length : index, 0, key) : others;
  };
  return {
    ...config,
    showInMenu: arrange(config.showInMenu, 'menu'),
    showInPanel: [...shownComposerTabs(config), ...arrange(iconActions(config), 'icon')],
  };
}

export const withComposerTabs = (config: HistoryActionsConfig, tabs: string[]): HistoryActionsConfig => ({
  ...config,
  showInPanel: [...tabs, ...iconActions(config)],
});

export function withIconColor(
  config: HistoryActionsConfig,
  key: string,
  color: string | undefined,
): HistoryActionsConfig {
  const { iconColors, ...rest } = config;
  const { [key]: _before, ...others } = iconColors ?? {};
  const colors = color ? { ...others, [key]: color } : others;
  return Object.keys(colors).length > 0 ? { ...rest, iconColors: colors } : rest;
}

/** The default places and no colours. Options that are set elsewhere stay. */
export const resetHistoryActions = ({
  iconColors: _colors,
  ...config
}: HistoryActionsConfig): HistoryActionsConfig => ({
  ...config,
  ...defaultHistoryActions,
});
