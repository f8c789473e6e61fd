import { useEffect } from 'react';
import { Menu, type MenuProps } from '../../kit/kit.ts';

/** Closes when the row that it belongs to scrolls away from under it. */
export function SidebarMenu(menu: MenuProps) {
  const { onClose } = menu;
  useEffect(() => {
    const closeOnScroll = ({ target }: Event) => {
      if (!(target instanceof Element) || target.closest('.sidebar')) onClose();
    };
    window.addEventListener('scroll', closeOnScroll, true);
    return () => window.removeEventListener('scroll', closeOnScroll, true);
  }, [onClose]);
  return <Menu {...menu} />;
}
