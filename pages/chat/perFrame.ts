// Replies stream faster than a screen shows them: whatever is drawn from them is drawn once a frame at most. Where drawing
// takes long, as long a pause follows, so that the page never stops answering its user.

const FRAME_MS = 17;
/** No frame comes while the window is hidden, however long that is. */
const LONGEST_PAUSE_MS = 1000;

export function oncePerFrame(draw: () => void): () => void {
  let isWaiting = false;
  let pauseEnds = 0;
  const drawInTime = (now: number) => {
    if (now < pauseEnds) {
      requestAnimationFrame(drawInTime);
      return;
    }
    isWaiting = false;
    draw();
    requestAnimationFrame((drawn) => {
      pauseEnds = drawn + Math.min(drawn - now - FRAME_MS, LONGEST_PAUSE_MS);
    });
  };
  return () => {
    if (!isWaiting) requestAnimationFrame(drawInTime);
    isWaiting = true;
  };
}
