// The macOS side of helper.ts, in the system's own JavaScript for Automation.
ObjC.import('Cocoa');
ObjC.import('stdlib');

const application = $.NSApplication.sharedApplication;
const workspace = $.NSWorkspace.sharedWorkspace;
const standardInput = $.NSFileHandle.fileHandleWithStandardInput;
const whileDialogsRunToo = $([$.NSDefaultRunLoopMode, $.NSModalPanelRunLoopMode]);
let received = '';
let trayItem = null;
let ending = false;

const requests = {
  openFiles({ many, ...options }) {
    const panel = $.NSOpenPanel.openPanel;
    panel.setAllowsMultipleSelection(Boolean(many));
    return choose(panel, options) ? ObjC.deepUnwrap(panel.URLs.valueForKey('path')) : [];
  },
  chooseFolder(options) {
    const panel = $.NSOpenPanel.openPanel;
    panel.setCanChooseFiles(false);
    panel.setCanChooseDirectories(true);
    panel.setCanCreateDirectories(true);
    return choose(panel, options) ? panel.URL.path.js : null;
  },
  saveFile({ name, ...options }) {
    const panel = $.NSSavePanel.savePanel;
    if (name) panel.setNameFieldStringValue(name);
    return choose(panel, options) ? panel.URL.path.js : null;
  },

  showMessage({ title, text }) {
    const alert = $.NSAlert.alloc.init;
    alert.setMessageText(title);
    alert.setInformativeText(text);
    application.activateIgnoringOtherApps(true);
    alert.runModal;
  },
  openAddress: ({ address }) => open($.NSURL.URLWithString(address)),
  openPath: ({ path }) => open($.NSURL.fileURLWithPath(path)),
  showInFolder({ path }) {
    workspace.activateFileViewerSelectingURLs($([$.NSURL.fileURLWithPath(path)]));
  },

  removableDrives() {
    const volumes = $.NSFileManager.defaultManager.mountedVolumeURLsIncludingResourceValuesForKeysOptions(
      $(),
      2,
    );
    const paths = ObjC.deepUnwrap(volumes.valueForKey('path'));
    return paths.filter((path) => {
      const isRemovable = Ref();
      const found = $.NSURL.fileURLWithPath(path).getResourceValueForKeyError(
        isRemovable,
        'NSURLVolumeIsEjectableKey',
        null,
      );
      return found && ObjC.unwrap(isRemovable[0]);
    });
  },

  isDark,
  watchTheme() {
    const everyone = $.NSDistributedNotificationCenter.defaultCenter;
    observe(everyone, 'themeChanged:', 'AppleInterfaceThemeChangedNotification', $());
  },
  showTray({ title, labels, icons }) {
    trayItem = trayItem || $.NSStatusBar.systemStatusBar.statusItemWithLength(-1); // as wide as its picture
    const picture = $.NSData.alloc.initWithBase64EncodedStringOptions(icons.macos, 0);
    const icon = $.NSImage.alloc.initWithData(picture);
    icon.setSize($.NSMakeSize(18, 18));
    icon.setTemplate(true);
    trayItem.button.setImage(icon);
    trayItem.button.setToolTip(title);
    const menu = $.NSMenu.alloc.init;
    labels.forEach((label, place) => {
      const entry = menu.addItemWithTitleActionKeyEquivalent(label, 'chosen:', '');
      entry.setTarget(observer);
      entry.setTag(place);
    });
    trayItem.setMenu(menu);
  },

  watchSession() {
    observe(workspace.notificationCenter, 'sessionEnds:', 'NSWorkspaceWillPowerOffNotification', $());
  },
  endSession() {
    ending = false;
  },
};

ObjC.registerSubclass({
  name: 'VuzoObserver',
  methods: {
    'received:': { types: ['void', ['id']], implementation: receive },
    'themeChanged:': {
      types: ['void', ['id']],
      implementation: () => write({ event: 'watchTheme', value: isDark() }),
    },
    'chosen:': {
      types: ['void', ['id']],
      implementation: (entry) => write({ event: 'showTray', value: Number(entry.tag) }),
    },
    'sessionEnds:': { types: ['void', ['id']], implementation: holdSessionEnd },
  },
});
const observer = $.VuzoObserver.alloc.init;

application.setActivationPolicy($.NSApplicationActivationPolicyAccessory); // no icon in the Dock
observe(
  $.NSNotificationCenter.defaultCenter,
  'received:',
  'NSFileHandleDataAvailableNotification',
  standardInput,
);
standardInput.waitForDataInBackgroundAndNotifyForModes(whileDialogsRunToo);
application.run;

function receive() {
  const data = standardInput.availableData;
  if (Number(data.length) === 0) $.exit(0);
  const lines = (received + $.NSString.alloc.initWithDataEncoding(data, $.NSUTF8StringEncoding).js).split(
    '\n',
  );
  received = lines.pop();
  standardInput.waitForDataInBackgroundAndNotifyForModes(whileDialogsRunToo);
  for (const line of lines) answer(JSON.parse(line));
}

function answer({ id, name, input }) {
  try {
    write({ id, answer: requests[name](input) ?? null });
  } catch (error) {
    write({ id, error: error.message });
  }
}

function write(message) {
  const line = $(`${JSON.stringify(message)}\n`).dataUsingEncoding($.NSUTF8StringEncoding);
  $.NSFileHandle.fileHandleWithStandardOutput.writeData(line);
}

function observe(center, method, notification, sender) {
  center.addObserverSelectorNameObject(observer, method, notification, sender);
}

function choose(panel, { title, filters = [] }) {
  if (title) panel.setMessage(title);
  const extensions = filters.flatMap((filter) => filter.extensions);
  if (extensions.length > 0 && !extensions.includes('*')) panel.setAllowedFileTypes($(extensions));
  application.activateIgnoringOtherApps(true);
  return Number(panel.runModal) === 1;
}

function open(address) {
  if (!workspace.openURL(address)) throw new Error('no program opens it');
}

function isDark() {
  return ObjC.unwrap($.NSUserDefaults.standardUserDefaults.stringForKey('AppleInterfaceStyle')) === 'Dark';
}

/** macOS waits for this answer; the browser's windows live on meanwhile. */
function holdSessionEnd() {
  ending = true;
  write({ event: 'watchSession' });
  const patience = $.NSDate.dateWithTimeIntervalSinceNow(4.5);
  while (ending && patience.timeIntervalSinceNow > 0) {
    $.NSRunLoop.currentRunLoop.runModeBeforeDate(
      $.NSDefaultRunLoopMode,
      $.NSDate.dateWithTimeIntervalSinceNow(0.05),
    );
  }
}
