/*
 * Shows a card's picture in its line and, while a stored setting is on, a second time in a portal
 * over the window. On that screen the size is the fit to the window times the zoom: a button or
 * gesture changes the zoom, the picture is rendered at its new size, and a layout effect then
 * scrolls. A ref carries the point under the pointer from the gesture to that effect; without one,
 * the part asked for is centred.
 */
import {
  type CSSProperties,
  type ReactElement,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { translate } from "#client/runtime/translate.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { CloseIcon, ExpandOneIcon, ZoomInButtonIcon, ZoomOutButtonIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { useEscapeHandler } from "#client/ui/popups/escape_handlers.ts";
import { type Box, clamp } from "../items/points.ts";
import { followHand } from "./picture_gestures.ts";
import "./occlusion.css";

/** Who practises one picture in the whole window wants the next one there too. */
const imageOcclusionFullScreenReadOnly = createSetting<boolean>({
  key: "imageOcclusionFullScreenReadOnly",
  syncType: SettingSyncType.Local,
  defaultValue: false,
});

const STEP = 1.25;
/**
 * Counted from the size that fits the window, not from the picture's own.
 */
const LARGEST = 8;
const LARGEST_BY_ITSELF = 1.5;
/** What is asked for has some room around it, too. */
const PART_FOR_ASKED = 0.9;
/**
 * Has to agree with the padding of the scroller (p-6): the fit takes it off on both sides, and the
 * centring adds it once.
 */
const MARGIN = 24;

interface PractisedPictureProps {
  /** Its own size. */
  width: number;
  height: number;
  /** In a line, where that is another one. */
  lineWidth?: string | number;
  /** What the card asks for, in parts of the size. */
  asked?: Box;
  /** In its line, that is shown larger. In the whole window people zoom themselves. */
  zoomsToAsked?: boolean;
  className?: string;
  children: ReactNode;
}

/** The picture of a card: in the line of the question, or over all but the answers. */
export function PractisedPicture(props: PractisedPictureProps): ReactElement {
  const { width, height, lineWidth = width, asked, zoomsToAsked, className = "", children } = props;
  const isFullScreen = imageOcclusionFullScreenReadOnly.useHook();
  const setFullScreen = (isOn: boolean) => void imageOcclusionFullScreenReadOnly.set(isOn, NOT_FOR_UNDO);
  const picture = (
    <span
      className={`practised-picture group ${className}`}
      style={{ aspectRatio: `${width} / ${height}`, width: lineWidth }}
    >
      {asked && zoomsToAsked ? (
        <span className="absolute inset-0 overflow-clip">
          <span className="practised-picture-enlarged" style={placeOfEnlarged(asked)}>
            {children}
          </span>
        </span>
      ) : (
        children
      )}
      {!isFullScreen && (
        <span className="practised-picture-buttons opacity-0 transition-opacity focus-within:opacity-100 group-hover:opacity-100">
          <PictureButton label={translate("Full screen")} icon={ExpandOneIcon} onClick={() => setFullScreen(true)} />
        </span>
      )}
    </span>
  );
  // In the whole window, children are mounted twice: in the line, which keeps its place in the
  // text, and in the portal.
  if (!isFullScreen) return picture;
  return (
    <>
      {picture}
      {createPortal(<PictureScreen {...props} onClose={() => setFullScreen(false)} />, document.body)}
    </>
  );
}

/** What is asked for stands in the middle, as far as the edges of the picture allow. */
function placeOfEnlarged({ x, y, width, height }: Box): CSSProperties {
  // An asked part 0.75 wide gives 0.9 / 0.75 = 1.2. One of 0.3 would give 3 and is held at 1.5;
  // one of 0.95 would shrink the picture and is held at 1.
  const zoom = clamp(PART_FOR_ASKED / Math.max(width, height), 1, LARGEST_BY_ITSELF);
  // With zoom 1.5, a middle at 0.5 gives -25%. A middle at 0.2 would give 20% and leave a gap
  // before the picture, so it becomes 0%; one at 0.9 stops at -50%, where the far edge meets the
  // frame.
  const start = (middle: number) => `${100 * clamp(0.5 - zoom * middle, 1 - zoom, 0)}%`;
  const size = `${100 * zoom}%`;
  return { left: start(x + width / 2), top: start(y + height / 2), width: size, height: size };
}

interface PictureScreenProps extends PractisedPictureProps {
  onClose(): void;
}

function PictureScreen({ width, height, asked, children, onClose }: PictureScreenProps): ReactElement {
  const screen = useRef<HTMLDivElement>(null);
  // Until the first measurement the picture has no size; the layout effect below sets the fit
  // before the browser paints.
  const [fit, setFit] = useState(0);
  const [zoom, setZoom] = useState(1);
  useEscapeHandler(onClose);

  useLayoutEffect(() => {
    const measure = () => {
      const { clientWidth, clientHeight } = screen.current!;
      // A picture of 500 × 300 in a screen of 1048 × 848 gets min(1000 / 500, 800 / 300) = 2, so
      // small pictures are enlarged too.
      setFit(Math.min((clientWidth - 2 * MARGIN) / width, (clientHeight - 2 * MARGIN) / height));
    };
    const observer = new ResizeObserver(measure);
    observer.observe(screen.current!);
    measure();
    return () => observer.disconnect();
  }, [width, height]);

  // With each zoom, what is asked for stays in view, or what lies under the pointer.
  const held = useRef<{ x: number; y: number; clientX: number; clientY: number }>(undefined);
  const middleX = (asked ? asked.x + asked.width / 2 : 0.5) * width * fit * zoom;
  const middleY = (asked ? asked.y + asked.height / 2 : 0.5) * height * fit * zoom;
  // Runs when the new size is in the DOM but not yet painted, so the rectangle read here is the
  // new one and no jump is seen.
  useLayoutEffect(() => {
    const { clientWidth, clientHeight } = screen.current!;
    const picture = screen.current!.firstElementChild!.getBoundingClientRect();
    if (held.current) {
      // With the picture's left edge at 100, a width of 1000 and x = 0.25, the held point now lies
      // at 350; with the pointer at 300, the view scrolls on by 50.
      const { x, y, clientX, clientY } = held.current;
      // Used up at once, so that a later change of the window's size centres again.
      held.current = undefined;
      screen.current!.scrollBy(picture.x + x * picture.width - clientX, picture.y + y * picture.height - clientY);
      return;
    }
    screen.current!.scrollTo(middleX + MARGIN - clientWidth / 2, middleY + MARGIN - clientHeight / 2);
  }, [middleX, middleY]);

  const zoomBy = (factor: number) => {
    // At the largest zoom, the wheel has left a place that nobody has come back to.
    held.current = undefined;
    setZoom((now) => clamp(now * factor, 1, LARGEST));
  };
  // The listeners are put on once and see the values of the first render; hence the refs and the
  // setter with a function, which give the current ones.
  useEffect(() => {
    const zoomAround = (factor: number, { clientX, clientY }: { clientX: number; clientY: number }) => {
      const picture = screen.current!.firstElementChild!.getBoundingClientRect();
      const [x, y] = [(clientX - picture.x) / picture.width, (clientY - picture.y) / picture.height];
      held.current = { x, y, clientX, clientY };
      setZoom((now) => clamp(now * factor, 1, LARGEST));
    };
    return followHand(screen.current!, zoomAround);
  }, []);
  return (
    <div
      data-queue-prevents-tap-reveal
      className="practised-screen"
      data-test="Full Screen Queue Drawing Canvas Container"
    >
      <div ref={screen} className="grid size-full overflow-auto p-6 [place-items:safe_center]">
        <span
          className="practised-picture max-w-none!"
          style={{ width: width * fit * zoom, height: height * fit * zoom }}
        >
          {children}
        </span>
      </div>
      <span className="practised-picture-buttons" data-test="image-occlusion-zoom-buttons">
        <PictureButton label={translate("Zoom in")} icon={ZoomInButtonIcon} onClick={() => zoomBy(STEP)} />
        <PictureButton label={translate("Zoom out")} icon={ZoomOutButtonIcon} onClick={() => zoomBy(1 / STEP)} />
        <PictureButton label={translate("Leave full screen")} icon={CloseIcon} onClick={onClose} />
      </span>
    </div>
  );
}

/**
 * JSX takes a lower-case name for an HTML tag, hence the renamed icon. Preventing the default of
 * mousedown leaves the focus where it is, while the click still arrives.
 */
function PictureButton({ label, icon: Icon, onClick }: { label: string; icon: Icon; onClick(): void }): ReactElement {
  return (
    <Tooltip label={label} placement="left">
      <button
        type="button"
        aria-label={label}
        // The keys stay with the card.
        onMouseDown={(event) => event.preventDefault()}
        onClick={onClick}
        className="grid size-[30px] place-items-center rounded-sm zq-clr-content-secondary hover:zq-clr-background-tertiary"
      >
        <Icon size={16} />
      </button>
    </Tooltip>
  );
}
