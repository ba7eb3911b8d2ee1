import type { EventEmitter } from 'node:events';
import type { TrayEntry } from '../desktop.ts';

const WATCHER = 'org.kde.StatusNotifierWatcher';
const ITEM = 'org.kde.StatusNotifierItem';
const MENU = 'com.canonical.dbusmenu';
const ITEM_PATH = '/StatusNotifierItem';
const MENU_PATH = '/MenuBar';

/** A value with its type, as D-Bus writes one where any type may stand. */
type Variant = [signature: string, value: unknown];
type Properties = [name: string, value: Variant][];

/** The part of the package that is used here. Its own types leave out the session bus. */
interface SessionBus {
  connection: EventEmitter & { end(): void };
  exportInterface(
    object: object,
    path: string,
    description: {
      name: string;
      methods: Record<string, [input: string, output: string]>;
      properties: Record<string, string>;
      signals: Record<string, string[]>;
    },
  ): void;
  invoke(message: object, callback: (error: unknown) => void): void;
  sendSignal(path: string, name: string, signal: string, signature: string, values: unknown[]): void;
}

export const sessionBus = (dbus: object) => (dbus as { sessionBus(): SessionBus }).sessionBus();

/**
 * Shows an icon with a menu in the panel, as GNOME (with its extension), KDE and others do it: the panel asks this
 * process for both. `icon` is a Windows icon file. Returns a function that replaces the menu, or null if this desktop
 * has no such panel.
 */
export async function showLinuxTray(
  title: string,
  icon: Buffer,
  menu: readonly TrayEntry[],
): Promise<((menu: readonly TrayEntry[]) => void) | null> {
  if (!process.env.DBUS_SESSION_BUS_ADDRESS) return null;
  const { default: dbus } = await import('@homebridge/dbus-native');
  const bus = sessionBus(dbus);
  // Without a session bus, or when it ends.
  bus.connection.on('error', () => {});
  let entries = menu;
  let revision = 1;

  const propertiesOf = (id: number): Properties =>
    id === 0
      ? [['children-display', ['s', 'submenu']]]
      : [
          ['label', ['s', entries[id - 1]?.label ?? '']],
          ['enabled', ['b', true]],
          ['visible', ['b', true]],
        ];
  const choose = (id: number) => entries[id - 1]?.run();
  bus.exportInterface(
    {
      Category: 'ApplicationStatus',
      Id: 'vuzo',
      Title: title,
      Status: 'Active',
      IconName: '',
      IconPixmap: pixmapsOf(icon),
      ItemIsMenu: false,
      Menu: MENU_PATH,
      Activate: () => choose(1),
      SecondaryActivate: () => choose(1),
      ContextMenu() {},
      Scroll() {},
    },
    ITEM_PATH,
    {
      name: ITEM,
      methods: {
        Activate: ['ii', ''],
        SecondaryActivate: ['ii', ''],
        ContextMenu: ['ii', ''],
        Scroll: ['is', ''],
      },
      properties: {
        Category: 's',
        Id: 's',
        Title: 's',
        Status: 's',
        IconName: 's',
        IconPixmap: 'a(iiay)',
        ItemIsMenu: 'b',
        Menu: 'o',
      },
      signals: {},
    },
  );
  bus.exportInterface(
    {
      Version: 3,
      Status: 'normal',
      TextDirection: 'ltr',
      IconThemePath: [],
      GetLayout(parent: number) {
        const children = parent === 0 ? entries.map((_, index) => index + 1) : [];
        return [
          revision,
          [parent, propertiesOf(parent), children.map((id) => ['(ia{sv}av)', [id, propertiesOf(id), []]])],
        ];
      },
      GetGroupProperties: (ids: number[]) => ids.map((id) => [id, propertiesOf(id)]),
      GetProperty: (id: number, name: string) =>
        propertiesOf(id).find(([each]) => each === name)?.[1] ?? ['s', ''],
      Event(id: number, kind: string) {
        if (kind === 'clicked') choose(id);
      },
      AboutToShow: () => false,
    },
    MENU_PATH,
    {
      name: MENU,
      methods: {
        GetLayout: ['iias', 'u(ia{sv}av)'],
        GetGroupProperties: ['aias', 'a(ia{sv})'],
        GetProperty: ['is', 'v'],
        Event: ['isvu', ''],
        AboutToShow: ['i', 'b'],
      },
      properties: { Version: 'u', Status: 's', TextDirection: 's', IconThemePath: 'as' },
      signals: { LayoutUpdated: ['ui'] },
    },
  );

  const isShown = await new Promise<boolean>((resolve) => {
    bus.connection.on('error', () => resolve(false));
    bus.invoke(
      {
        destination: WATCHER,
        path: '/StatusNotifierWatcher',
        interface: WATCHER,
        member: 'RegisterStatusNotifierItem',
        signature: 's',
        body: [ITEM_PATH],
      },
      (error: unknown) => resolve(!error),
    );
  });
  if (!isShown) {
    bus.connection.end();
    return null;
  }
  return (next) => {
    entries = next;
    revision++;
    bus.sendSignal(MENU_PATH, MENU, 'LayoutUpdated', 'ui', [revision, 0]);
  };
}

/** Our icon files hold plain bitmaps: bottom-up rows of blue, green, red and alpha. Panels want the reverse order. */
function pixmapsOf(icon: Buffer): [width: number, height: number, argb: Buffer][] {
  return Array.from({ length: icon.readUInt16LE(4) }, (_, index) => {
    const size = icon[6 + 16 * index]!;
    const pixels = icon.readUInt32LE(6 + 16 * index + 12) + 40;
    const argb = Buffer.alloc(4 * size * size);
    for (let row = 0; row < size; row++)
      icon.copy(argb, 4 * size * row, pixels + 4 * size * (size - 1 - row), pixels + 4 * size * (size - row));
    return [size, size, argb.swap32()];
  });
}
