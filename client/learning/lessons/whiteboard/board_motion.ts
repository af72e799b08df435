/** How the things on one board move: at its speed, or not at all. */
export class BoardMotion {
  /** While somebody holds the place in a video: for how long what comes next has been moving. It stands still there. */
  heldAtMs?: number;
  private speed = 1;

  constructor(private readonly root: HTMLElement) {}

  /** Also for what moves already. */
  setSpeed(speed: number): void {
    this.speed = speed > 0 ? speed : 1;
    for (const animation of this.root.getAnimations({ subtree: true })) animation.updatePlaybackRate(this.speed);
  }

  /** Nothing for people who want no motion: then all is there at once. */
  animate(
    element: Element,
    keyframes: Keyframe[] | PropertyIndexedKeyframes,
    options: KeyframeAnimationOptions,
  ): Animation | undefined {
    if (matchMedia("(prefers-reduced-motion: reduce)").matches) return undefined;
    const animation = element.animate(keyframes, options);
    if (this.heldAtMs === undefined) animation.updatePlaybackRate(this.speed);
    else {
      animation.pause();
      animation.currentTime = this.heldAtMs;
    }
    return animation;
  }

  /** So long it takes at the present speed. */
  atSpeed = (ms: number): number => ms / this.speed;
}
