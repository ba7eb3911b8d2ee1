/**
 * The keys by the `code` of a browser's keyboard event, each with its name in X, its virtual key on Windows and its key
 * code on macOS.
 */
// biome-ignore format: a table
export const keys: Readonly<Record<string, readonly [x: string, windows: number, macos: number]>> = {
  KeyA: ['a', 65, 0], KeyB: ['b', 66, 11], KeyC: ['c', 67, 8], KeyD: ['d', 68, 2], KeyE: ['e', 69, 14],
  KeyF: ['f', 70, 3], KeyG: ['g', 71, 5], KeyH: ['h', 72, 4], KeyI: ['i', 73, 34], KeyJ: ['j', 74, 38],
  KeyK: ['k', 75, 40], KeyL: ['l', 76, 37], KeyM: ['m', 77, 46], KeyN: ['n', 78, 45], KeyO: ['o', 79, 31],
  KeyP: ['p', 80, 35], KeyQ: ['q', 81, 12], KeyR: ['r', 82, 15], KeyS: ['s', 83, 1], KeyT: ['t', 84, 17],
  KeyU: ['u', 85, 32], KeyV: ['v', 86, 9], KeyW: ['w', 87, 13], KeyX: ['x', 88, 7], KeyY: ['y', 89, 16],
  KeyZ: ['z', 90, 6], Digit0: ['0', 48, 29], Digit1: ['1', 49, 18], Digit2: ['2', 50, 19],
  Digit3: ['3', 51, 20], Digit4: ['4', 52, 21], Digit5: ['5', 53, 23], Digit6: ['6', 54, 22],
  Digit7: ['7', 55, 26], Digit8: ['8', 56, 28], Digit9: ['9', 57, 25], F1: ['F1', 112, 122],
  F2: ['F2', 113, 120], F3: ['F3', 114, 99], F4: ['F4', 115, 118], F5: ['F5', 116, 96], F6: ['F6', 117, 97],
  F7: ['F7', 118, 98], F8: ['F8', 119, 100], F9: ['F9', 120, 101], F10: ['F10', 121, 109],
  F11: ['F11', 122, 103], F12: ['F12', 123, 111], Numpad0: ['KP_0', 96, 82], Numpad1: ['KP_1', 97, 83],
  Numpad2: ['KP_2', 98, 84], Numpad3: ['KP_3', 99, 85], Numpad4: ['KP_4', 100, 86],
  Numpad5: ['KP_5', 101, 87], Numpad6: ['KP_6', 102, 88], Numpad7: ['KP_7', 103, 89],
  Numpad8: ['KP_8', 104, 91], Numpad9: ['KP_9', 105, 92], NumpadAdd: ['KP_Add', 107, 69],
  NumpadSubtract: ['KP_Subtract', 109, 78], NumpadMultiply: ['KP_Multiply', 106, 67],
  NumpadDivide: ['KP_Divide', 111, 75], NumpadDecimal: ['KP_Decimal', 110, 65],
  NumpadEnter: ['KP_Enter', 13, 76], Enter: ['Return', 13, 36], Escape: ['Escape', 27, 53],
  Backspace: ['BackSpace', 8, 51], Tab: ['Tab', 9, 48], Space: ['space', 32, 49],
  Delete: ['Delete', 46, 117], Insert: ['Insert', 45, 114], Home: ['Home', 36, 115], End: ['End', 35, 119],
  PageUp: ['Prior', 33, 116], PageDown: ['Next', 34, 121], ArrowUp: ['Up', 38, 126],
  ArrowDown: ['Down', 40, 125], ArrowLeft: ['Left', 37, 123], ArrowRight: ['Right', 39, 124],
  ShiftLeft: ['Shift_L', 160, 56], ShiftRight: ['Shift_R', 161, 60], ControlLeft: ['Control_L', 162, 59],
  ControlRight: ['Control_R', 163, 62], AltLeft: ['Alt_L', 164, 58], AltRight: ['ISO_Level3_Shift', 165, 61],
  MetaLeft: ['Super_L', 91, 55], MetaRight: ['Super_R', 92, 54], ContextMenu: ['Menu', 93, 110],
  CapsLock: ['Caps_Lock', 20, 57], NumLock: ['Num_Lock', 144, 71], ScrollLock: ['Scroll_Lock', 145, 107],
  Pause: ['Pause', 19, 113], PrintScreen: ['Print', 44, 105], Minus: ['minus', 189, 27],
  Equal: ['equal', 187, 24], BracketLeft: ['bracketleft', 219, 33], BracketRight: ['bracketright', 221, 30],
  Backslash: ['backslash', 220, 42], IntlBackslash: ['less', 226, 10], Semicolon: ['semicolon', 186, 41],
  Quote: ['apostrophe', 222, 39], Backquote: ['grave', 192, 50], Comma: ['comma', 188, 43],
  Period: ['period', 190, 47], Slash: ['slash', 191, 44],
};
