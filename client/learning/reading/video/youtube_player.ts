/** How a video is played, by whoever plays it. */
export interface VideoPlayer {
  play(): void;
  pause(): void;
  seekTo(seconds: number): void;
  setRate(rate: number): void;
  dispose(): void;
}

export interface VideoPlayerListener {
  onPlaying(isPlaying: boolean): void;
  onProgress(progress: { seconds: number; duration: number }): void;
  onRate(rate: number): void;
  /** By the numbers of YouTube. */
  onError(code: number): void;
}

const PLAYING = 1;
/** The page in the frame hears nothing before its script runs. */
const KNOCK_EVERY_MS = 250;

/** `start`: in seconds. */
export function addressOfPlayer(videoId: string, start = 0): string {
  const options = new URLSearchParams({ enablejsapi: "1", playsinline: "1", rel: "0", origin: location.origin });
  if (start > 0) options.set("start", String(Math.floor(start)));
  return `https://www.youtube-nocookie.com/embed/${videoId}?${options}`;
}

/** Speaks with the page in the frame by messages: no script of another site runs in this one. */
export function connectYoutubePlayer(frame: HTMLIFrameElement, listener: VideoPlayerListener): VideoPlayer {
  const origin = new URL(frame.src).origin;
  const send = (message: object) =>
    frame.contentWindow?.postMessage(JSON.stringify({ ...message, id: 1, channel: "widget" }), origin);
  /** What somebody has pressed before the player hears anything. */
  let waiting: object[] | undefined = [];
  const call = (func: string, ...args: unknown[]) => {
    const command = { event: "command", func, args };
    if (waiting) waiting.push(command);
    else send(command);
  };
  let duration = 0;
  const knocking = setInterval(() => send({ event: "listening" }), KNOCK_EVERY_MS);
  const hear = ({ source, data }: MessageEvent) => {
    if (source !== frame.contentWindow || typeof data !== "string") return;
    clearInterval(knocking);
    const pressed = waiting ?? [];
    waiting = undefined;
    pressed.forEach(send);
    const { event, info } = parse(data);
    if (event === "onError") return listener.onError(Number(info));
    if (typeof info !== "object" || info === null) return;
    const { currentTime, duration: whole, playbackRate, playerState } = info as Record<string, unknown>;
    if (typeof whole === "number") duration = whole;
    if (typeof playbackRate === "number") listener.onRate(playbackRate);
    if (typeof playerState === "number") listener.onPlaying(playerState === PLAYING);
    if (typeof currentTime === "number") listener.onProgress({ seconds: currentTime, duration });
  };
  addEventListener("message", hear);
  return {
    play: () => call("playVideo"),
    pause: () => call("pauseVideo"),
    seekTo: (seconds) => call("seekTo", seconds, true),
    setRate: (rate) => call("setPlaybackRate", rate),
    dispose() {
      clearInterval(knocking);
      removeEventListener("message", hear);
    },
  };
}

function parse(text: string): { event?: unknown; info?: unknown } {
  try {
    return JSON.parse(text) ?? {};
  } catch {
    return {};
  }
}
