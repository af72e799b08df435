import { studyTimer } from "./timer_store.ts";

const DURATION_MS = 420;
const RISE_PX = 48;

/** The point counts at once; what is seen of it takes no room and no press, and nobody waits for it. */
export async function animateLessonReward(answer: DOMRect | undefined): Promise<void> {
  const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;
  if (answer?.width && !isCalm) raiseStar(answer);
  await studyTimer.awardXP();
}

/** From its right end, not over the next question. To the points of the day where they are on screen, else a little way. */
function raiseStar(answer: DOMRect): void {
  const counter = document.querySelector("[data-points-today]")?.getBoundingClientRect();
  const from = { x: answer.right, y: answer.y + answer.height / 2 };
  const to = counter?.width ? { x: counter.x, y: counter.y } : { x: from.x, y: from.y - RISE_PX };
  const star = document.body.appendChild(document.createElement("span"));
  star.className = "pointer-events-none fixed top-0 left-0 z-50 text-xl leading-none before:content-['★']";
  star.style.color = "var(--hue-yellow)";
  star.ariaHidden = "true";
  const at = ({ x, y }: { x: number; y: number }, scale: number) =>
    `translate(${x}px, ${y}px) translate(-50%, -50%) scale(${scale})`;
  const steps = [
    { transform: at(from, 0.6), opacity: 0 },
    { transform: at(from, 1), opacity: 1, offset: 0.2 },
    { transform: at(to, 0.8), opacity: 0 },
  ];
  star.animate(steps, { duration: DURATION_MS, easing: "ease-out" }).onfinish = () => star.remove();
}
