export { HostError } from '../../common/errors';
