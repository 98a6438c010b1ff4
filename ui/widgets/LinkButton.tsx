import { Button } from './Button';

interface LinkButtonProps {
  onClick: () => void;
  children: string;
}

/** A quiet way on to another page, beside a heading. */
export const LinkButton = ({ onClick, children }: LinkButtonProps) => (
  <Button size="sm" variant="ghost" onClick={onClick}>
    {children}
  </Button>
);
