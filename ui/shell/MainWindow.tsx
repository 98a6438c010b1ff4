import { PageToCome } from './PageToCome';

export const MainWindow = () => <PageToCome label="栖墨" />;
