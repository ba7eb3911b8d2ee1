// The macOS side of helper.ts, in the system's own JavaScript for Automation.
ObjC.import('Cocoa');
ObjC.import('CoreGraphics');
ObjC.import('stdlib');

const application = $.NSApplication.sharedApplication;
const workspace = $.NSWorkspace.sharedWorkspace;
const standardInput = $.NSFileHandle.fileHandleWithStandardInput;
/**
 * An open dialog runs the loop in the modal mode. With the default mode alone, requests and the
 * end of the input would go unnoticed until the dialog closes.
 */
const whileDialogsRunToo = $([$.NSDefaultRunLoopMode, $.NSModalPanelRunLoopMode]);
/**
 * The start of a line whose end hasn't arrived yet.
 */
let received = '';
let trayItem = null;
/**
 * True while holdSessionEnd waits; the request endSession clears it and so lets the system go on.
 */
let ending = false;
let awake = null;
/** The keys and buttons that are held down, each with the function that releases it. */
const held = new Map();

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
    // Naming a method without arguments calls it in this bridge. The call returns once the alert
    // is closed, so the request is answered after that.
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
      // The call puts its result into this reference and returns whether it succeeded. A volume
      // that can't be asked is left out.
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
    // A second call reuses the item, so it changes the picture and the menu instead of adding
    // another icon.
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
      // The tag carries the place in the list back to 'chosen:': a click on the third label is
      // reported as 2.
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
  keepAwake({ isWanted }) {
    // The earlier caffeinate ends first, so repeated requests don't leave several running, and a
    // request with isWanted false just stops it.
    if (awake) awake.terminate;
    // It ends with this process.
    const options = ['-i', '-w', String($.NSProcessInfo.processInfo.processIdentifier)];
    awake = isWanted ? $.NSTask.launchedTaskWithLaunchPathArguments('/usr/bin/caffeinate', $(options)) : null;
  },

  primaryScreen() {
    const { origin, size } = $.CGDisplayBounds($.CGMainDisplayID());
    const number = Number($.NSScreen.screens.count) > 1 ? 1 : null;
    return { left: origin.x, top: origin.y, width: size.width, height: size.height, number };
  },
  pointer,
  moveMouse(place) {
    // A move with a held button is an event of its own.
    const type = [5, 6, 27, 7][[1, 3, 2].findIndex((button) => held.has(`button ${button}`)) + 1];
    postMouse(type, place, 0);
  },
  mouseButton({ button, down }) {
    const [pressed, released, number] = { 1: [1, 2, 0], 2: [25, 26, 2], 3: [3, 4, 1] }[button];
    // The release asks for the pointer's place when it runs, not now, so after a drag the button
    // comes up where the pointer has got to.
    hold(`button ${button}`, down, () => postMouse(released, pointer(), number));
    if (down) postMouse(pressed, pointer(), number);
  },
  scroll({ dx, dy }) {
    const event = $.CGEventCreate(null);
    $.CGEventSetType(event, 22);
    // Steps are rounded and change their sign: a dy of 2.4 is posted as -2.
    $.CGEventSetIntegerValueField(event, 11, -Math.round(dy));
    $.CGEventSetIntegerValueField(event, 12, -Math.round(dx));
    $.CGEventPost(0, event);
  },
  key({ key, down }) {
    const post = (isDown) => $.CGEventPost(0, $.CGEventCreateKeyboardEvent(null, key, isDown));
    hold(`key ${key}`, down, () => post(false));
    if (down) post(true);
  },
  typeText({ text }) {
    for (const letter of text) {
      // The loop goes by whole characters, so an emoji is one letter of length 2. That length
      // counts UTF-16 units, which is why the bytes must be in UTF-16 too.
      const units = $(letter).dataUsingEncoding($.NSUTF16LittleEndianStringEncoding);
      for (const isDown of [true, false]) {
        // A line break is sent as a key press of its own; other letters travel as text attached to
        // key 0.
        const event = $.CGEventCreateKeyboardEvent(null, letter === '\n' ? 36 : 0, isDown);
        if (letter !== '\n') $.CGEventKeyboardSetUnicodeString(event, letter.length, units.bytes);
        $.CGEventPost(0, event);
      }
    }
  },
  readClipboard: () => $.NSPasteboard.generalPasteboard.stringForType('public.utf8-plain-text').js ?? '',
  writeClipboard({ text }) {
    // Clearing takes over the clipboard, which has to happen before a text can be set, and drops
    // the earlier content in its other formats.
    $.NSPasteboard.generalPasteboard.clearContents;
    $.NSPasteboard.generalPasteboard.setStringForType($(text), 'public.utf8-plain-text');
  },

  permissions() {
    importPermissions();
    const state = (isGranted) => (isGranted ? 'ok' : 'missing');
    // Anything but a grant counts as missing, so a microphone that was refused looks the same as
    // one that was never asked for.
    return {
      screen: state($.CGPreflightScreenCaptureAccess()),
      accessibility: state($.AXIsProcessTrusted()),
      microphone: state(Number($.AVCaptureDevice.authorizationStatusForMediaType('soun')) === 3),
    };
  },
  // The microphone's callback is empty, so the answer goes out without the user's decision;
  // 'permissions' tells the state afterwards. A kind other than the first two means the
  // microphone.
  requestPermission({ kind }) {
    importPermissions();
    if (kind === 'screen') $.CGRequestScreenCaptureAccess();
    else if (kind === 'accessibility')
      $.AXIsProcessTrustedWithOptions($({ AXTrustedCheckOptionPrompt: true }));
    else $.AVCaptureDevice.requestAccessForMediaTypeCompletionHandler('soun', () => {});
  },
};

// Notifications and menu entries need an Objective-C object with selectors to call. The class must
// be registered before the observer is made from it, and its method names must match those given
// to observe and to the menu entries.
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
// Asks for one notification only, so receive has to ask again after each piece of input. The
// observer is in place before, or the first notification could be lost.
standardInput.waitForDataInBackgroundAndNotifyForModes(whileDialogsRunToo);
// This call keeps running until receive ends the process. What follows must therefore be function
// declarations, which exist from the start; a const below would never get its value.
application.run;

function receive() {
  const data = standardInput.availableData;
  if (Number(data.length) === 0) {
    // Whoever held a key down has gone.
    for (const release of held.values()) release();
    $.exit(0);
  }
  const lines = (received + $.NSString.alloc.initWithDataEncoding(data, $.NSUTF8StringEncoding).js).split(
    '\n',
  );
  // The last piece has no line end yet: from {"id":1}\n{"id" the first part is answered and {"id"
  // is kept. Input that ends with a line break leaves an empty text.
  received = lines.pop();
  // Before the answers, since a request may open a dialog that blocks this loop. Later requests
  // then arrive in a nested call of receive.
  standardInput.waitForDataInBackgroundAndNotifyForModes(whileDialogsRunToo);
  for (const line of lines) answer(JSON.parse(line));
}

function answer({ id, name, input }) {
  // An unknown name fails inside the try as well, so the caller gets an error instead of waiting.
  // Null stands in for undefined, which JSON would leave out of the message.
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

function pointer() {
  const { x, y } = $.CGEventGetLocation($.CGEventCreate(null));
  return { x: Math.round(x), y: Math.round(y) };
}

function postMouse(type, place, button) {
  $.CGEventPost(0, $.CGEventCreateMouseEvent(null, type, place, button));
}

/**
 * Pressing the same key again replaces its release. An up without an earlier down is posted all
 * the same.
 */
function hold(name, down, release) {
  if (down) held.set(name, release);
  else {
    held.delete(name);
    release();
  }
}

/**
 * The bridge has to be told the result and argument types of these C functions before they can be
 * called through $.
 */
function importPermissions() {
  ObjC.import('AVFoundation');
  ObjC.bindFunction('CGPreflightScreenCaptureAccess', ['bool', []]);
  ObjC.bindFunction('CGRequestScreenCaptureAccess', ['bool', []]);
  ObjC.bindFunction('AXIsProcessTrusted', ['bool', []]);
  ObjC.bindFunction('AXIsProcessTrustedWithOptions', ['bool', ['id']]);
}

function choose(panel, { title, filters = [] }) {
  if (title) panel.setMessage(title);
  // The filters become one list, without their names. A '*' in one of them lifts the limit for
  // all: PDF together with a filter for everything allows any file.
  const extensions = filters.flatMap((filter) => filter.extensions);
  if (extensions.length > 0 && !extensions.includes('*')) panel.setAllowedFileTypes($(extensions));
  application.activateIgnoringOtherApps(true);
  return Number(panel.runModal) === 1;
}

function open(address) {
  if (!workspace.openURL(address)) throw new Error('no program opens it');
}

function isDark() {
  // The setting is absent in light mode, which unwraps to undefined and so gives false.
  return ObjC.unwrap($.NSUserDefaults.standardUserDefaults.stringForKey('AppleInterfaceStyle')) === 'Dark';
}

/** macOS waits for this answer; the browser's windows live on meanwhile. */
function holdSessionEnd() {
  ending = true;
  write({ event: 'watchSession' });
  // The loop is turned here in slices of 0.05 seconds, so that receive can still take in
  // endSession while the system waits. Without that request the wait ends after 4.5 seconds.
  const patience = $.NSDate.dateWithTimeIntervalSinceNow(4.5);
  while (ending && patience.timeIntervalSinceNow > 0) {
    $.NSRunLoop.currentRunLoop.runModeBeforeDate(
      $.NSDefaultRunLoopMode,
      $.NSDate.dateWithTimeIntervalSinceNow(0.05),
    );
  }
}
