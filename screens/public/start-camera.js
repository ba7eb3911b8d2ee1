// The window of a video call needs a second or more for its camera, which can start while the page still loads.
if (location.pathname === '/video' && location.search === '?call') {
  window.startingCamera = navigator.mediaDevices.getUserMedia({
    video: { width: { ideal: 1280 }, height: { ideal: 720 } },
    audio: { echoCancellation: true, noiseSuppression: true },
  });
  // The page tells why it failed.
  window.startingCamera.catch(() => {});
}
