import { ChevronDown, ChevronRight, Plus } from 'lucide-react';
import type { MouseEvent, PointerEvent, ReactNode } from 'react';
import { IconButton } from '../ui/icon-button.tsx';

type SectionHeadProps = {
  icon: ReactNode;
  title: string;
  /** The title's tooltip; the title then also responds to double-clicks. */
  titleTip?: string;
  onTitleDoubleClick?(): void;
  collapsed: boolean;
  count: number;
  load?: string;
  addLabel: string;
  /** Collapses or expands the section. */
  onToggle(): void;
  onAdd(): void;
  onMenu(x: number, y: number): void;
  onPointerDown?(event: PointerEvent): void;
};

/** A primary press toggles immediately, like everything in the sidebar; a key press arrives as a click without a count. */
export function SectionHead({
  icon,
  title,
  titleTip,
  onTitleDoubleClick,
  collapsed,
  count,
  load,
  addLabel,
  onToggle,
  onAdd,
  onMenu,
  onPointerDown,
}: SectionHeadProps) {
  const Chevron = collapsed ? ChevronRight : ChevronDown;
  const openMenu = (event: MouseEvent) => {
    event.preventDefault();
    onMenu(event.clientX, event.clientY);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button inside does the same for the keyboard
    <div className="section-head" onContextMenu={openMenu} onPointerDown={onPointerDown}>
      <button
        type="button"
        className="section-toggle"
        aria-expanded={!collapsed}
        onDoubleClick={onTitleDoubleClick}
        onMouseDown={(event) => {
          if (event.button === 0) onToggle();
        }}
        onClick={(event) => {
          if (event.detail === 0) onToggle();
        }}
      >
        <Chevron className="chevron" size={11} aria-hidden />
        {icon}
        {/* Of a group that was a folder within others the end says most. */}
        <span className={`cut section-title ${title.includes(' / ') ? 'path' : ''}`} data-tip={titleTip}>
          <bdi>{title}</bdi>
        </span>
        <span className="rule" /> {load ? <span className="section-load">{load}</span> : null}
        <span className="section-count">{count}</span>
      </button>
      <IconButton
        label={addLabel}
        className="section-add"
        onMouseDown={(event) => {
          if (event.button === 0) onAdd();
        }}
        onClick={(event) => {
          if (event.detail === 0) onAdd();
        }}
      >
        <Plus />
      </IconButton>
    </div>
  );
}
